import type { MessageQuery } from "../../common/records/messages";
import type { Row } from "../store/rows";
import { NOT_REMOVED } from "./accounts";
import { TRASH_AND_SPAM } from "./folders";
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
  if (folderId !== undefined) {
    return accountId === undefined
      ? [{ where: [`${columnPrefix}folder_id = ?`], values: [folderId] }]
      : [{ where: [`${columnPrefix}folder_id = ?`, "+m.account_id = ?"], values: [folderId, accountId] }];
  }
  if (role !== undefined) {
    return foldersWithRole(store, role)
      .filter((folder) => accountId === undefined || folder.account_id === accountId)
      .map((folder) => {
        const starredOnly = folder.role === role ? [] : ["m.flagged = 1"];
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

/**
 * Most servers have no folder of starred mail. The view then shows the starred mail of the other folders, except for
 * spam, trash and the folder of all mail. The role 'removed' marks the folders of an account that is being removed.
 */
const STARRED_FOLDERS = `SELECT id, account_id, role FROM folders f
  WHERE role = 'starred' OR role NOT IN ('spam', 'trash', 'all', 'removed')
    AND NOT EXISTS (SELECT 1 FROM folders WHERE account_id = f.account_id AND role = 'starred')`;

function foldersWithRole(store: MailStore, role: string): Row[] {
  if (role === "starred") return store.stmt(STARRED_FOLDERS).all();
  return store.stmt("SELECT id, account_id, role FROM folders WHERE role = ?").all(role);
}
