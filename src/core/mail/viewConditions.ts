import type { MessageQuery } from "../../common/records/messages";
import { NOT_REMOVED } from "./accounts";
import { listFoldersInView, TRASH_AND_SPAM } from "./folders";
import type { MailStore } from "./mailStore";
import { IS_ANSWERED, storedCategories } from "./messageRow";

/** SQL conditions on the message row `m`, with their values. */
export interface SqlConditions {
  where: string[];
  values: unknown[];
}

const IS_SNOOZED = "IN (SELECT message_id FROM snoozes WHERE woke_at IS NULL)";

/** What all mail of a view has in common, wherever it is. */
export function viewFilter(query: MessageQuery): SqlConditions {
  const where = ["m.deleted = 0", `m.id ${query.snoozedOnly ? "" : "NOT "}${IS_SNOOZED}`];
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

/** Splits a view into parts that an index holds in list order: folders or accounts, and the tabs in each. */
export function viewParts(store: MailStore, query: MessageQuery): SqlConditions[] {
  const parts = foldersOrAccounts(store, query);
  if (!query.categories?.length) return parts;
  const tabs = storedCategories(query.categories);
  return parts.flatMap(({ where, values }) =>
    tabs.map((tab) => ({ where: [...where, "m.category = ?"], values: [...values, tab] })),
  );
}

export const isLabelOrSnoozeView = ({ snoozedOnly, label, labelId }: MessageQuery) =>
  Boolean(snoozedOnly || label || labelId);

function foldersOrAccounts(store: MailStore, query: MessageQuery): SqlConditions[] {
  const { accountId, folderId, role } = query;
  // Snoozed or labelled mail is found through the small table that lists it. Without the plus sign, SQLite would
  // read the whole folder.
  const columnPrefix = isLabelOrSnoozeView(query) ? "+m." : "m.";
  if (folderId !== undefined || role !== undefined) {
    return listFoldersInView(store, query).map((folder) => {
      const starredOnly = role === "starred" && folder.role !== role ? ["m.flagged = 1"] : [];
      return { where: [`${columnPrefix}folder_id = ?`, ...starredOnly], values: [folder.id] };
    });
  }
  const accounts =
    accountId === undefined
      ? store.stmt(`SELECT id FROM accounts WHERE ${NOT_REMOVED}`).all()
      : [{ id: accountId }];
  // Deleted mail keeps its labels but is left out of a label's view, where deleting it again would be permanent.
  const notInTrashOrSpam = query.labelId ? [`m.folder_id NOT IN ${TRASH_AND_SPAM}`] : [];
  return accounts.map((account) => ({
    where: [`${columnPrefix}account_id = ?`, ...notInTrashOrSpam],
    values: [account.id],
  }));
}
