import { useEffect, useState } from "react";
import type { IndexStatus, SortStatus } from "../../../common/records/ai";
import { useStore } from "../../store/store";

/**
 * How a long job of the core stands: asked for at first, then as the core tells it. Whenever `restart` changes, what the
 * core would answer may have changed too.
 */
function useStatus<Status>(
  ask: () => Promise<Status>,
  listen: (show: (status: Status) => void, askAgain: () => void) => () => void,
  restart: string,
): Status | null {
  const [status, setStatus] = useState<Status | null>(null);
  const locked = useStore((state) => state.locked);
  // biome-ignore lint/correctness/useExhaustiveDependencies: both functions are always the same
  useEffect(() => {
    if (locked) return;
    let current = true;
    const show = (answer: Status) => {
      if (current) setStatus(answer);
    };
    const request = () => void ask().then(show, () => {});
    request();
    const stop = listen(show, request);
    return () => {
      current = false;
      stop();
    };
  }, [restart, locked]);
  return status;
}

/** How far the sorting of the inbox by priority has come. */
export function useSortStatus(): SortStatus | null {
  const restart = useStore(({ settings }) => `${settings?.ai.enabled} ${settings?.ai.priorityInbox}`);
  return useStatus(
    () => mail.ai.sortStatus(),
    (show, askAgain) => {
      const stops = [mail.on("ai:sort", show), mail.on("ai:labels", askAgain)];
      return () => {
        for (const stop of stops) stop();
      };
    },
    restart,
  );
}

/** How far the index has come that finds mail by its meaning; `also` is anything else that it may depend on. */
export function useIndexStatus(also?: unknown): IndexStatus | null {
  const restart = useStore(({ settings }) => {
    const { enabled, mode, index, local, byok } = settings?.ai ?? {};
    const maker =
      mode === "byok"
        ? [byok?.provider, byok?.embedModel]
        : [local?.engine, local?.ollamaUrl, local?.ollamaEmbedModel];
    return JSON.stringify([enabled, mode, index, maker, also]);
  });
  return useStatus(
    () => mail.ai.indexStatus(),
    (show) => mail.on("ai:index", show),
    restart,
  );
}
