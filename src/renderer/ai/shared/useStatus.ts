import { useEffect, useState } from "react";
import type { IndexStatus, SortStatus } from "../../../common/records/ai";
import { useStore } from "../../store/store";

/**
 * The status of a long job in the core: fetched once, then updated by events. It is fetched again whenever
 * `resetKey` changes.
 */
function useStatus<Status>(
  load: () => Promise<Status>,
  subscribe: (show: (status: Status) => void, reload: () => void) => () => void,
  resetKey: string,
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
    const fetchStatus = () => void load().then(show, () => {});
    fetchStatus();
    const stop = subscribe(show, fetchStatus);
    return () => {
      current = false;
      stop();
    };
  }, [resetKey, locked]);
  return status;
}

/** The progress of sorting the inbox by priority. */
export function useSortStatus(): SortStatus | null {
  const resetKey = useStore(({ settings }) => `${settings?.ai.enabled} ${settings?.ai.priorityInbox}`);
  return useStatus(
    () => mail.ai.sortStatus(),
    (show, reload) => {
      // "ai:labels" is about priorities, not the user's own labels.
      const stops = [mail.on("ai:sort", show), mail.on("ai:labels", reload)];
      return () => {
        for (const stop of stops) stop();
      };
    },
    resetKey,
  );
}

/** The progress of the index for searching by meaning; `dependency` is any other value that it depends on. */
export function useIndexStatus(dependency?: unknown): IndexStatus | null {
  const resetKey = useStore(({ settings }) => {
    const { enabled, mode, index, local, byok } = settings?.ai ?? {};
    const embedder =
      mode === "byok"
        ? [byok?.provider, byok?.embedModel]
        : [local?.engine, local?.ollamaUrl, local?.ollamaEmbedModel];
    return JSON.stringify([enabled, mode, index, embedder, dependency]);
  });
  return useStatus(
    () => mail.ai.indexStatus(),
    (show) => mail.on("ai:index", show),
    resetKey,
  );
}
