import type { Folder, FolderRole } from "../../common/records/accounts";
import type { MessageSummary } from "../../common/records/messages";
import { parseSearchQuery } from "../../common/searchQuery";
import type { EngineContext } from "./context";

const SKIPPED: FolderRole[] = ["spam", "trash", "drafts", "starred", "important"];

/**
 * The servers know mail that is not kept here, and the text of mail whose body was never opened. What they find stays
 * in the answers to the same question, since the words may stand only in a body that is not here.
 */
export class ServerSearch {
  private query = "";
  private ids: string[] = [];

  constructor(private readonly context: EngineContext) {}

  /** Fails only when no server could be asked. */
  async ask(query: string): Promise<void> {
    const { text, labels, categories } = parseSearchQuery(query);
    if (!text || labels.length > 0 || categories.length > 0) return;
    const { store, workers } = this.context;
    const folders = store.listAccounts().map(({ id }) => searched(store.listFolders(id)));
    const answers = await Promise.allSettled(
      folders
        .flat()
        .map(async ({ id, accountId }) => (await workers.get(accountId)?.searchServer(text, id)) ?? []),
    );
    const found = answers.flatMap((answer) => (answer.status === "fulfilled" ? answer.value : []));
    const failure = answers.find((answer) => answer.status === "rejected");
    if (failure && answers.every(({ status }) => status === "rejected")) throw failure.reason;
    this.query = query;
    this.ids = found.map(({ id }) => id);
  }

  /** The matches in the store together with what the servers found, newest first. */
  addTo(query: string, matches: MessageSummary[]): MessageSummary[] {
    if (query !== this.query || this.ids.length === 0) return matches;
    const listed = new Set(matches.map(({ id }) => id));
    const found = this.ids
      .filter((id) => !listed.has(id))
      .map((id) => this.context.store.getMessage(id))
      .filter((message) => message !== null)
      .filter(({ flags }) => !flags.deleted);
    return [...matches, ...found].sort((a, b) => b.date.localeCompare(a.date));
  }
}

/** Where a server shows all mail in one folder, that folder alone has everything. */
function searched(folders: Folder[]): Folder[] {
  const all = folders.find(({ role }) => role === "all");
  return all ? [all] : folders.filter(({ role }) => !SKIPPED.includes(role));
}
