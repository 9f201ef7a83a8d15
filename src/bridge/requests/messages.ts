import type { MessageQuery, MessageSummary } from "../../common/records/messages";
import type { AutoMove } from "../../common/records/moves";
import type {
  Conversation,
  MessageContent,
  MessageFlagPatch,
  OlderMailResult,
  OlderScope,
} from "../../common/records/requests";
import type { ChangeFailure } from "../../common/records/sync";

export interface MessagesRequests {
  list(query: MessageQuery): MessageSummary[];
  get(id: string): MessageSummary | null;
  /** Formatting that has made the window hang is left out unless the user asks for it. */
  body(id: string, withHeavyFormatting?: boolean): MessageContent;
  /** The new row of listed mail that another device has moved; null if it was deleted. Can take a full sync. */
  findMoved(gone: MessageSummary): MessageSummary | null;
  thread(threadId: string, accountId: string, openedId: string): Conversation;
  search(query: string, accountId?: string): MessageSummary[];
  /**
   * Has the mail servers search, too, and ends their previous search. `search` then includes what they have found so far.
   * Resolves at the end, to the accounts that weren't fully searched. What the user files leaves the results until a call
   * without a query has ended the search.
   */
  searchServers(query: string): string[];
  loadOlder(scope: OlderScope): OlderMailResult;
  /** Undoes a move that the program made by itself (`AutoMove`). */
  undoAuto(token: string): boolean;
  setFlags(ids: string[], patch: MessageFlagPatch, options?: { undoable?: boolean }): void;
  archive(ids: string[]): void;
  trash(ids: string[]): void;
  spam(ids: string[]): void;
  move(ids: string[], folderId: string): void;
  deleteForever(ids: string[]): void;
  toInbox(ids: string[]): void;
  notSpam(ids: string[]): void;
  undo(): boolean;
}

export interface MessagesEvents {
  "messages:changed": { accountId: string; folderId: string };
  /** A mail server has found something. */
  "messages:found": Record<string, never>;
  /** The message has made the window hang, and is shown without its formatting from now on. */
  "messages:plainOnly": { id: string };
  /** A change to mail failed on the server: a deletion, but also a move or new flags. */
  "delete:failed": { accountId: string } & ChangeFailure;
  "mail:moved": AutoMove;
}
