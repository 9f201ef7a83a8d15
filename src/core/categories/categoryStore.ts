import { normalizeEmail } from "../../common/addresses";
import type { FolderRole } from "../../common/records/accounts";
import type {
  CategoryCounts,
  CategoryDecision,
  CategoryMoveRecord,
  CategorySource,
  HeaderMap,
  InboxCategory,
  SenderOverride,
} from "../../common/records/categories";
import type { EmailAddress, MessageFlags, MessageSummary } from "../../common/records/messages";
import { ownAddresses } from "../contacts/ownAddresses";
import { identifierCondition } from "../store/identifierIndex";
import { bool, parse, type Row, str } from "../store/rows";
import { SENDER_EMAIL } from "../store/senderSql";
import type { Prepare } from "../store/statements";
import type { Store } from "../store/store";
import { categorize } from "./categorize";
import { countUnreadByTab, countUnsorted, type UnreadCountOptions } from "./categoryCounts";
import { CHOSEN_BY_PROGRAM, IS_UNDECIDED } from "./categorySource";
import { Correspondents } from "./correspondents";
import { readStoredHeaders } from "./headers";
import { senderKey } from "./senderKey";
import * as overrides from "./senderOverrides";

/** The context needed to choose tabs; built once for a batch of messages. */
export interface CategoryBatchContext {
  /** The user's own addresses. */
  own: Set<string>;
  overrides: Map<string, InboxCategory>;
  /** By folder id. */
  roles: Map<string, FolderRole>;
}

/** The fields of a message that decide its tab. */
interface CategoryFields extends Pick<MessageSummary, "id" | "folderId" | "threadId" | "from" | "subject"> {
  flags: Pick<MessageFlags, "flagged" | "answered">;
}

const MOVE_BATCH_MIN = 10;

const CATEGORY_COLUMNS = "id, folder_id, thread_id, from_json, subject, flagged, answered";

/** Reads the columns of `CATEGORY_COLUMNS`. */
export function toCategoryFields(row: Row): CategoryFields {
  return {
    id: str(row.id),
    folderId: str(row.folder_id),
    threadId: str(row.thread_id),
    from: parse<EmailAddress | null>(row.from_json, null),
    subject: str(row.subject),
    flags: { flagged: bool(row.flagged), answered: bool(row.answered) },
  };
}

/** The stored data behind the inbox tabs. */
export class CategoryStore {
  private readonly stmt: Prepare;
  private readonly correspondents: Correspondents;

  constructor(private readonly store: Store) {
    this.stmt = store.stmt;
    this.correspondents = new Correspondents(this.stmt);
  }

  batchContext(): CategoryBatchContext {
    const own = ownAddresses(this.stmt)
      .map(normalizeEmail)
      .filter((email) => email !== null);
    const folders = this.stmt("SELECT id, role FROM folders").all();
    return {
      own: new Set(own),
      overrides: new Map(this.listOverrides().map(({ sender, category }) => [sender, category])),
      roles: new Map(folders.map((row) => [str(row.id), row.role as FolderRole])),
    };
  }

  /** Remembers people the user wrote to and returns the new ones. */
  noteSentTo(addresses: readonly EmailAddress[], date: string): string[] {
    return this.correspondents.add(addresses, date);
  }

  /** Whether the user writes to the address; with `by`, whether that had begun by then. */
  isCorrespondent(email: string, by?: string): boolean {
    return this.correspondents.has(email, by);
  }

  /** Await this before sorting a lot of mail. */
  warmUp(): Promise<void> {
    return this.correspondents.warmUp();
  }

  /** Moves mail that was sorted automatically back to primary for people the user now writes to. */
  promoteCorrespondents(emails: readonly string[]): number {
    return emails.reduce(
      (changed, email) =>
        changed +
        this.stmt(
          `UPDATE messages SET category = 'primary'
            WHERE ${SENDER_EMAIL} = ? AND ${CHOSEN_BY_PROGRAM}
              AND category NOT IN ('primary', '')`,
        ).run(email).changes,
      0,
    );
  }

  /** Whether another message of the conversation was answered or sent by the user. */
  threadEngaged(threadId: string, selfId: string): boolean {
    const other = this.stmt(
      `SELECT 1 FROM messages
        WHERE ${identifierCondition("thread_id", "@threadId")} AND id <> @selfId
          AND (answered = 1 OR folder_id IN (SELECT id FROM folders WHERE role = 'sent'))
        LIMIT 1`,
    ).get({ threadId, selfId });
    return other !== undefined;
  }

  decide(
    message: CategoryFields,
    headers: HeaderMap | null,
    gmailCategory: InboxCategory | null,
    context: CategoryBatchContext,
  ): CategoryDecision {
    const role = context.roles.get(message.folderId);
    if (role === "sent" || role === "drafts") {
      return { category: "primary", source: headers ? "auto" : "guess", reason: "own-folder" };
    }
    return categorize(
      {
        from: message.from,
        subject: message.subject,
        headers,
        gmailCategory,
        flagged: message.flags.flagged,
        answered: message.flags.answered,
      },
      {
        override: (email) =>
          context.overrides.get(email) ?? context.overrides.get(email.slice(email.lastIndexOf("@"))),
        threadEngaged: this.threadEngaged(message.threadId, message.id),
        ownAddresses: context.own,
        isCorrespondent: (email) => this.isCorrespondent(email),
      },
    );
  }

  /** Reconsiders a guessed tab once all headers are available. */
  refineWithHeaders(messageId: string, headers: HeaderMap): void {
    const row = this.stmt(`SELECT ${CATEGORY_COLUMNS} FROM messages WHERE id = ? AND ${IS_UNDECIDED}`).get(
      messageId,
    );
    if (!row) return;
    const decision = this.decide(toCategoryFields(row), headers, null, this.batchContext());
    this.write(messageId, decision.category, decision.source);
  }

  move(
    ids: readonly string[],
    category: InboxCategory,
    source: CategorySource = "user",
  ): CategoryMoveRecord[] {
    return this.store.transaction(() => {
      const before: CategoryMoveRecord[] = [];
      for (const id of ids) {
        const row = this.stmt("SELECT category, category_src FROM messages WHERE id = ?").get(id);
        if (!row) continue;
        before.push({
          id,
          category: row.category as InboxCategory | "",
          source: row.category_src as CategorySource,
        });
        this.write(id, category, source);
      }
      return before;
    });
  }

  restore(records: readonly CategoryMoveRecord[]): void {
    this.store.transaction(() => {
      for (const { id, category, source } of records) this.write(id, category, source);
    });
  }

  private write(id: string, category: InboxCategory | "", source: CategorySource): void {
    this.stmt("UPDATE messages SET category = ?, category_src = ? WHERE id = ?").run(category, source, id);
  }

  listOverrides(): SenderOverride[] {
    return overrides.listOverrides(this.store);
  }

  /** Puts all mail from a sender in a tab, including existing mail. Returns the number of existing messages. */
  async setOverride(sender: string, category: InboxCategory): Promise<number> {
    const key = senderKey(sender);
    if (!key) throw new Error("invalid sender");
    overrides.saveOverride(this.store, key, category);
    const ids = overrides.listMessageIdsFrom(this.store, key);
    await this.store.writeInTurns(ids, MOVE_BATCH_MIN, (batch) => {
      for (const id of batch) this.write(id, category, "sender");
    });
    return ids.length;
  }

  /** Removes an override and sorts its mail again. Returns the number of messages. */
  async removeOverride(sender: string): Promise<number> {
    const key = senderKey(sender);
    if (!key) return 0;
    overrides.deleteOverride(this.store, key);
    await this.warmUp();
    const ids = overrides.listMessageIdsFrom(this.store, key, { isMoved: true });
    const context = this.batchContext();
    await this.store.writeInTurns(ids, MOVE_BATCH_MIN, (batch) => {
      for (const id of batch) this.recategorize(id, context);
    });
    return ids.length;
  }

  private recategorize(id: string, context: CategoryBatchContext): void {
    const row = this.stmt(
      `SELECT ${CATEGORY_COLUMNS}, b.headers_json
         FROM messages LEFT JOIN message_bodies b ON b.message_id = id WHERE id = ?`,
    ).get(id);
    if (!row) return;
    const headers = readStoredHeaders(row.headers_json);
    const decision = this.decide(toCategoryFields(row), headers, null, context);
    this.write(id, decision.category, decision.source);
  }

  /** Unread messages per tab, in one folder or in the inboxes; snoozed ones are subtracted. */
  counts(options: UnreadCountOptions = {}): CategoryCounts {
    return countUnreadByTab(this.store, options);
  }

  /** How many messages have never been sorted. */
  pendingCount(): number {
    return countUnsorted(this.store);
  }
}
