import type { Account } from "../../common/records/accounts";
import { searchWords } from "../../core/mail/search";
import type { EngineContext } from "../context";

/** Servers look for the exact text, so "4711," wouldn't find "4711". */
const OUTER_PUNCTUATION = /^[^\p{L}\p{N}\p{M}]+|[^\p{L}\p{N}\p{M}]+$/gu;

/**
 * Searches on the servers of all accounts, since little of the mail's text is stored here. The results join those of
 * `store.search`. Ends when the next search starts. Returns the ids of the accounts that weren't fully searched.
 */
export async function searchServers(context: EngineContext, query: string): Promise<string[]> {
  const { store } = context;
  const { serverMatches: previous } = store;
  const ids = new Set(previous.query === query ? previous.ids : []);
  store.serverMatches = { query, ids };
  const words = searchWords(query).map((word) => word.replace(OUTER_PUNCTUATION, ""));
  if (words.length === 0) return [];
  const unsearchedIds: string[] = [];

  async function searchAccount({ id }: Account): Promise<void> {
    try {
      for await (const found of context.worker(id).searchServer(words)) {
        if (store.serverMatches.ids !== ids) return;
        for (const messageId of found) ids.add(messageId);
        if (found.length > 0) context.emit("messages:found", {});
      }
    } catch (error) {
      console.warn("[main] search", error);
      unsearchedIds.push(id);
    }
  }

  await Promise.all(store.listAccounts().map(searchAccount));
  return unsearchedIds;
}
