import { useEffect } from "react";
import type { MessageSummary } from "../../common/records/messages";
import { useStore } from "./store";

/** How long rows must stay on screen before their text is fetched. */
const REST_MS = 300;
/** Fetching the text downloads the whole message, so large ones wait until the user opens them. */
const BYTES_MAX = 500_000;

const WAITING_MAX = 60;

const requestedIds = new Set<string>();
let queue: string[] = [];
let fetching = false;

/** Ensures that the rows on screen have a preview, and can be read offline later. */
export function useFetchPreviews(rows: MessageSummary[]): void {
  const ids = rows
    .filter(({ id, bodyCached, size }) => !bodyCached && size < BYTES_MAX && !requestedIds.has(id))
    .map(({ id }) => id)
    .join(" ");
  useEffect(() => {
    if (!ids) return;
    const timer = setTimeout(() => {
      queue = [...ids.split(" "), ...queue].slice(0, WAITING_MAX);
      void fetchQueued();
    }, REST_MS);
    return () => clearTimeout(timer);
  }, [ids]);
}

async function fetchQueued(): Promise<void> {
  if (fetching) return;
  fetching = true;
  let failed: string[] = [];
  for (let id = queue.shift(); id; id = queue.shift()) {
    if (requestedIds.has(id)) continue;
    requestedIds.add(id);
    try {
      await mail.messages.body(id);
      failed = [];
      // Lists reload only when a burst of changes pauses, and search results never do.
      await useStore.getState().loadRow(id);
    } catch {
      failed.push(id);
      if (failed.length < 2) continue;
      // When offline, all the others would fail too; they are retried the next time these rows are shown.
      for (const missing of failed) requestedIds.delete(missing);
      queue = [];
    }
  }
  fetching = false;
}
