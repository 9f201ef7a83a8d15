import { useStore } from "../store/store";
import { Composer } from "./Composer";

/** The open compose windows, side by side along the lower edge. */
export function ComposerRow() {
  const composers = useStore((state) => state.composers);
  if (composers.length === 0) return null;
  return (
    <div className="pointer-events-none fixed right-4 bottom-0 left-4 z-30 flex items-end justify-end gap-3">
      {composers.map((draft) => (
        <Composer key={draft.id} draft={draft} />
      ))}
    </div>
  );
}
