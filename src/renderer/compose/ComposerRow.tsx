import { useEffect, useState } from "react";
import { useStore } from "../store/store";
import { ErrorBoundary } from "../ui/ErrorBoundary";
import { useCardSizes } from "./useCardSizes";

/** The editor is nearly as large as the rest of the window's code, so it loads afterwards, or on demand. */
function useComposer(isWanted: boolean) {
  const [loaded, setLoaded] = useState<typeof import("./Composer") | null>(null);
  useEffect(() => {
    if (loaded) return;
    const load = async () => setLoaded(await import("./Composer"));
    if (isWanted) {
      void load();
      return;
    }
    const idle = requestIdleCallback(load);
    return () => cancelIdleCallback(idle);
  }, [loaded, isWanted]);
  return loaded?.Composer;
}

/** The open compose windows, side by side along the lower edge. */
export function ComposerRow() {
  const composers = useStore((state) => state.composers);
  const Composer = useComposer(composers.length > 0);
  const sizes = useCardSizes(composers.map(({ id }) => id));
  if (!Composer || composers.length === 0) return null;
  return (
    <div className="pointer-events-none fixed right-4 bottom-0 left-4 z-30 flex items-end justify-end gap-3">
      {composers.map((draft) => (
        <ErrorBoundary
          key={draft.id}
          resetKey={draft}
          onClose={() => useStore.getState().closeCompose(draft.id)}
          className="pointer-events-auto rounded-t-xl border bg-raised shadow-float"
        >
          <Composer
            draft={draft}
            minimized={sizes.isMinimized(draft.id)}
            onMinimize={() => sizes.minimize(draft.id)}
            onRestore={() => sizes.restore(draft.id)}
          />
        </ErrorBoundary>
      ))}
    </div>
  );
}
