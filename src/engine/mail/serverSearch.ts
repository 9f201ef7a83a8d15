import type { Account } from "../../common/records/accounts";
import { SEARCH_RESULTS_MAX, searchWords } from "../../core/mail/search";
import type { EngineContext } from "../context";

/** Servers look for the exact text, so "4711," wouldn't find "4711". */
const OUTER_PUNCTUATION = /^[^\p{L}\p{N}\p{M}]+|[^\p{L}\p{N}\p{M}]+$/gu;

/**
 * Searches on the servers of all accounts, since little of the mail's text is stored here. The results join those of
 * `store.search`. Ends when the next search starts. Returns the ids of the accounts that couldn't be searched.
 */
export async function searchServers(context: EngineContext, query: string): Promise<string[]> {
  const { store } = context;
  const ids = new Set<string>();
  store.serverMatches = { query, ids };
  const words = searchWords(query).map((word) => word.replace(OUTER_PUNCTUATION, ""));
  if (words.length === 0) return [];
  // Older mail wouldn't fit into a full list.
  const end = store.search(query)[SEARCH_RESULTS_MAX - 1];
  const since = end && new Date(end.date);

  async function searchAccount({ id }: Account): Promise<void> {
    for await (const found of context.worker(id).searchServer(words, since)) {
      if (store.serverMatches.ids !== ids) return;
      if (found.length === 0) continue;
      for (const messageId of found) ids.add(messageId);
      context.emit("messages:found", {});
    }
  }

  const accounts = store.listAccounts();
  const searches = await Promise.allSettled(accounts.map(searchAccount));
  return accounts.filter((_, at) => searches[at]!.status === "rejected").map(({ id }) => id);
}
