import { lazy, Suspense, useEffect } from "react";
import { useStore } from "../store/store";

/** The editor weighs as much as the rest of the window, which must not wait for it. */
const loadComposer = () => import("./Composer");
const Composer = lazy(async () => ({ default: (await loadComposer()).Composer }));

/** The open compose windows, side by side along the lower edge. */
export function ComposerRow() {
  const composers = useStore((state) => state.composers);
  useEffect(() => {
    const idle = requestIdleCallback(() => void loadComposer().catch(() => {}));
    return () => cancelIdleCallback(idle);
  }, []);

  if (composers.length === 0) return null;
  return (
    <div className="pointer-events-none fixed right-4 bottom-0 left-4 z-30 flex items-end justify-end gap-3">
      <Suspense>
        {composers.map((draft) => (
          <Composer key={draft.id} draft={draft} />
        ))}
      </Suspense>
    </div>
  );
}
