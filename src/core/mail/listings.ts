import type { MessageQuery, MessageSummary, RemoteIdEntry, ThreadInfo } from "../../common/records/messages";
import { hasIdentifier } from "../store/identifierIndex";
import { bool, json, nullableStr, num, type Row, str } from "../store/rows";
import type { ColumnStatement } from "../store/statements";
import type { Store } from "../store/store";
import { inTurns, nextTurn } from "../turns";
import { IS_THERE } from "./accounts";
import { BINS } from "./folders";
import type { MailStore } from "./mailStore";
import { AI_LABEL, IS_ANSWERED, LABEL_IDS, rowToMessage, storedCategories } from "./messageRow";

const PAGE = 100;
const LARGEST_PAGE = 500;
const ROWIDS_AT_ONCE = 2000;
const IDS_AT_LEAST = 500;
const REMOTE_IDS_AT_ONCE = 1000;
const UNPLACED_AT_ONCE = 500;

/** SQL conditions on the message row `m`, with their values. */
interface Filter {
  where: string[];
  values: unknown[];
}

const ASLEEP = "IN (SELECT message_id FROM snoozes WHERE woke_at IS NULL)";

/**
 * Some servers file every submission in Sent: only the copy stored first is listed. The plus signs keep
 * SQLite from walking the folder.
 */
const FIRST_SENT_COPY = `(m.message_id IS NULL
  OR m.folder_id NOT IN (SELECT id FROM folders WHERE role = 'sent')
  OR NOT EXISTS (SELECT 1 FROM messages e WHERE ${hasIdentifier("message_id", "m.message_id", "e")}
    AND +e.folder_id = m.folder_id AND +e.deleted = 0 AND +e.rowid < m.rowid))`;

const NEWEST_FIRST = { key: "m.sort_date", direction: "DESC" } as const;
const SOONEST_FIRST = {
  key: "(SELECT until FROM snoozes WHERE message_id = m.id)",
  direction: "ASC",
} as const;

/**
 * One page of a view. Sorting a whole inbox takes SQLite half a second, so each folder (or tab of a folder)
 * supplies its first rows from its index, and only those are merged.
 */
export function listMessages(store: MailStore, query: MessageQuery = {}): MessageSummary[] {
  const limit = Math.min(LARGEST_PAGE, Math.max(1, query.limit ?? PAGE));
  const filter = filterOf(query);
  filter.where.push(FIRST_SENT_COPY);
  const after = pageStart(store, query);
  if (after) {
    filter.where.push("m.sort_date <= ?", "(m.sort_date < ? OR m.rowid > ?)");
    filter.values.push(after.sortDate, after.sortDate, after.rowid);
  }
  const rows = merged(store, query, filter, limit).slice(0, limit);
  return messagesAt(
    store,
    rows.map((row) => num(row.rowid)),
  );
}

/**
 * Every match, for actions on a whole view: not paged, and including duplicate copies in Sent. Each folder's
 * newest mail comes first.
 */
export async function listMessageIds(store: MailStore, query: MessageQuery): Promise<string[]> {
  const filter = filterOf(query);
  const rowids: number[] = [];
  for (const part of partsOf(store, query)) {
    const found = isChoice(query) ? chosenRowids(store, query, part, filter) : await rowidsOf(store, part);
    for (const rowid of found) rowids.push(rowid);
  }
  return idsAt(store, rowids, filter);
}

function chosenRowids(store: MailStore, query: MessageQuery, part: Filter, filter: Filter): number[] {
  const { key, direction } = orderOf(query);
  const found = store.stmt(
    `SELECT m.rowid FROM messages m WHERE ${[...part.where, ...filter.where].join(" AND ")}
     ORDER BY ${key} ${direction}, m.rowid`,
  );
  return (found.pluck() as ColumnStatement<number>).all(...part.values, ...filter.values);
}

/** All matches in a part that has an index by date, newest first. */
export const newestIds = async (store: Store, part: Filter, filter: Filter): Promise<string[]> =>
  idsAt(store, await rowidsOf(store, part), filter);

/** A part can be as large as a folder, so only its index is read, in turns. */
async function rowidsOf(store: Store, part: Filter): Promise<number[]> {
  const page = store.stmt(
    `SELECT m.rowid, m.sort_date FROM messages m
     WHERE ${part.where.join(" AND ")} AND m.sort_date <= ? AND (m.sort_date < ? OR m.rowid > ?)
     ORDER BY m.sort_date DESC, m.rowid LIMIT ${ROWIDS_AT_ONCE}`,
  );
  const rows: Row[] = [];
  for (let isMore = true; isMore; await nextTurn()) {
    const { sort_date: date = "\uffff", rowid = 0 } = rows.at(-1) ?? {};
    const next = page.all(...part.values, date, date, rowid);
    for (const row of next) rows.push(row);
    isMore = next.length === ROWIDS_AT_ONCE;
  }
  return rows.map((row) => num(row.rowid));
}

export async function idsAt(store: Store, rowids: readonly number[], filter?: Filter): Promise<string[]> {
  const { where, values } = filter ?? { where: ["TRUE"], values: [] };
  const read = store
    .stmt(
      `SELECT m.id FROM json_each(?) k CROSS JOIN messages m ON m.rowid = k.value
       WHERE ${where.join(" AND ")} ORDER BY k.key`,
    )
    .pluck() as ColumnStatement<string>;
  const ids: string[] = [];
  await inTurns(rowids, IDS_AT_LEAST, (part) => {
    for (const id of read.all(json(part), ...values)) ids.push(id);
  });
  return ids;
}

/** A folder's messages by UID, leaving out those that have none yet. Folders can be large, so this reads in turns. */
export async function listRemoteIds(store: MailStore, folderId: string): Promise<Map<string, RemoteIdEntry>> {
  const page = store.stmt(
    `SELECT remote_id, id, seen, flagged FROM messages WHERE folder_id = ? AND remote_id > ?
     ORDER BY remote_id LIMIT ${REMOTE_IDS_AT_ONCE}`,
  );
  const entries = new Map<string, RemoteIdEntry>();
  for (let last = ""; ; await nextTurn()) {
    const rows = page.all(folderId, last);
    for (const row of rows) {
      if (/\D/.test(str(row.remote_id))) continue;
      entries.set(str(row.remote_id), { id: str(row.id), seen: bool(row.seen), flagged: bool(row.flagged) });
    }
    if (rows.length < REMOTE_IDS_AT_ONCE) return entries;
    last = str(rows.at(-1)?.remote_id);
  }
}

type UnplacedMessage = Pick<MessageSummary, "id" | "messageId" | "size" | "date" | "subject">;

/** Messages whose UID in their folder is not known: some that were just moved, or all when the server has renumbered it. */
export async function listUnplaced(store: MailStore, folderId: string): Promise<UnplacedMessage[]> {
  const page = store.stmt(
    `SELECT rowid, id, message_id, size, date, subject FROM messages
     WHERE folder_id = ? AND remote_id GLOB '*[^0-9]*' AND rowid > ? ORDER BY rowid LIMIT ${UNPLACED_AT_ONCE}`,
  );
  const messages: UnplacedMessage[] = [];
  for (let last = 0; ; await nextTurn()) {
    const rows = page.all(folderId, last);
    for (const { id, message_id, size, date, subject } of rows) {
      const messageId = nullableStr(message_id);
      messages.push({ id: str(id), messageId, size: num(size), date: str(date), subject: str(subject) });
    }
    if (rows.length < UNPLACED_AT_ONCE) return messages;
    last = num(rows.at(-1)?.rowid);
  }
}

/** A conversation over all folders and accounts; a mail counts once in each folder. */
export function getThread(store: MailStore, threadId: string): ThreadInfo | null {
  const copies = new Set<string>();
  const messages = store
    .stmt(
      `SELECT * FROM messages WHERE ${hasIdentifier("thread_id", "@threadId")} AND deleted = 0 ORDER BY date, rowid`,
    )
    .all({ threadId })
    .map(rowToMessage)
    .filter(({ folderId, messageId }) => {
      if (messageId === null) return true;
      const copy = `${folderId}\n${messageId}`;
      if (copies.has(copy)) return false;
      copies.add(copy);
      return true;
    });
  const first = messages[0];
  const last = messages.at(-1);
  if (!first || !last) return null;
  const people = messages.flatMap(({ from, to }) => (from ? [from, ...to] : to));
  return {
    id: threadId,
    accountId: first.accountId,
    subject: first.subject,
    messageIds: messages.map((message) => message.id),
    lastDate: last.date,
    unread: messages.some((message) => !message.flags.seen),
    flagged: messages.some((message) => message.flags.flagged),
    participants: [...new Map(people.map((person) => [person.email.toLowerCase(), person])).values()],
  };
}

function filterOf(query: MessageQuery): Filter {
  const where = ["m.deleted = 0", `m.id ${query.snoozedOnly ? "" : "NOT "}${ASLEEP}`];
  const values: unknown[] = [];
  if (query.unreadOnly) where.push("m.seen = 0");
  if (query.flaggedOnly) where.push("m.flagged = 1");
  if (query.label) {
    where.push("m.id IN (SELECT message_id FROM ai_labels WHERE label = ?)");
    values.push(query.label);
    if (query.label === "needs_reply") where.push(`NOT ${IS_ANSWERED}`);
  }
  if (query.labelId) {
    where.push("m.id IN (SELECT message_id FROM message_labels WHERE label_id = ?)");
    values.push(query.labelId);
  }
  return { where, values };
}

/** A page continues after the last row shown, which keeps its position among rows with the same time. */
function pageStart(store: MailStore, query: MessageQuery): { sortDate: string; rowid: number } | null {
  const last =
    query.beforeId === undefined
      ? undefined
      : store.stmt("SELECT sort_date, rowid FROM messages WHERE id = ?").get(query.beforeId);
  if (last) return { sortDate: str(last.sort_date), rowid: num(last.rowid) };
  return query.before === undefined ? null : { sortDate: query.before, rowid: Number.MAX_SAFE_INTEGER };
}

/** The matches of every part of the view in list order, at most `limit` from each part. */
function merged(store: MailStore, query: MessageQuery, filter: Filter, limit: number): Row[] {
  const { key, direction } = orderOf(query);
  const sign = direction === "ASC" ? 1 : -1;
  const rows = partsOf(store, query).flatMap((part) =>
    store
      .stmt(
        `SELECT m.rowid, ${key} AS place FROM messages m
         WHERE ${[...part.where, ...filter.where].join(" AND ")}
         ORDER BY place ${direction}, m.rowid LIMIT ?`,
      )
      .all(...part.values, ...filter.values, limit),
  );
  return rows.sort((a, b) => {
    if (a.place === b.place) return num(a.rowid) - num(b.rowid);
    return str(a.place) < str(b.place) ? -sign : sign;
  });
}

const orderOf = ({ snoozedOnly }: MessageQuery) => (snoozedOnly ? SOONEST_FIRST : NEWEST_FIRST);

/** Splits a view into parts that an index holds in list order. */
function partsOf(store: MailStore, query: MessageQuery): Filter[] {
  const scopes = scopesOf(store, query);
  if (!query.categories?.length) return scopes;
  const tabs = storedCategories(query.categories);
  return scopes.flatMap((scope) =>
    tabs.map((tab) => ({ where: [...scope.where, "m.category = ?"], values: [...scope.values, tab] })),
  );
}

const isChoice = ({ snoozedOnly, label, labelId }: MessageQuery) => Boolean(snoozedOnly || label || labelId);

function scopesOf(store: MailStore, query: MessageQuery): Filter[] {
  const { accountId, folderId, role } = query;
  // A view of specific messages is read from that selection; the plus sign keeps SQLite from walking the
  // folder.
  const walk = isChoice(query) ? "+m." : "m.";
  if (folderId !== undefined) {
    return accountId === undefined
      ? [{ where: [`${walk}folder_id = ?`], values: [folderId] }]
      : [{ where: [`${walk}folder_id = ?`, "+m.account_id = ?"], values: [folderId, accountId] }];
  }
  if (role !== undefined) {
    return foldersOf(store, role)
      .filter((folder) => accountId === undefined || folder.account_id === accountId)
      .map((folder) => {
        const starredOnly = folder.role === role ? [] : ["m.flagged = 1"];
        return { where: [`${walk}folder_id = ?`, ...starredOnly], values: [folder.id] };
      });
  }
  const accounts =
    accountId === undefined
      ? store.stmt(`SELECT id FROM accounts WHERE ${IS_THERE}`).all()
      : [{ id: accountId }];
  // Deleted mail keeps its labels but is left out of a label's view, where deleting it again would be
  // permanent.
  const unbinned = query.labelId ? [`m.folder_id NOT IN ${BINS}`] : [];
  return accounts.map((account) => ({
    where: [`${walk}account_id = ?`, ...unbinned],
    values: [account.id],
  }));
}

/** Most servers have no folder of starred mail; it is then the starred mail of all other folders. */
const STARRED_FOLDERS = `SELECT id, account_id, role FROM folders f
  WHERE role = 'starred' OR role NOT IN ('spam', 'trash', 'all', 'removed')
    AND NOT EXISTS (SELECT 1 FROM folders WHERE account_id = f.account_id AND role = 'starred')`;

function foldersOf(store: MailStore, role: string): Row[] {
  if (role === "starred") return store.stmt(STARRED_FOLDERS).all();
  return store.stmt("SELECT id, account_id, role FROM folders WHERE role = ?").all(role);
}

function messagesAt(store: MailStore, rowids: number[]): MessageSummary[] {
  return store
    .stmt(
      `SELECT m.*, ${LABEL_IDS}, ${AI_LABEL},
         CASE WHEN s.woke_at IS NULL THEN s.until END AS snoozed_until
       FROM json_each(?) k
         CROSS JOIN messages m ON m.rowid = k.value
         LEFT JOIN snoozes s ON s.message_id = m.id
       ORDER BY k.key`,
    )
    .all(json(rowids))
    .map(rowToMessage);
}
