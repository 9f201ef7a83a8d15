import { useEffect, useState } from "react";
import type { IndexStatus, SortStatus } from "../../../common/records/ai";
import { useStore } from "../../store/store";

/**
 * The status of a long job in the core: fetched once, then updated by events. It is fetched again whenever
 * `restart` changes.
 */
function useStatus<Status>(
  ask: () => Promise<Status>,
  listen: (show: (status: Status) => void, askAgain: () => void) => () => void,
  restart: string,
): Status | null {
  const [status, setStatus] = useState<Status | null>(null);
  const locked = useStore((state) => state.locked);
  // biome-ignore lint/correctness/useExhaustiveDependencies: both functions are stable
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

/** The progress of sorting the inbox by priority. */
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

/** The progress of the index for searching by meaning; `also` is any other value that it depends on. */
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
