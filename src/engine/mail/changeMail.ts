import { CodedError } from "../../common/codedError";
import { groupBy } from "../../common/groupBy";
import type { Folder, FolderRole } from "../../common/records/accounts";
import type { BulkOp, MailMove } from "../../common/records/bulk";
import type { MessageFlags, MessageSummary } from "../../common/records/messages";
import type { EngineContext } from "../context";
import type { Inverse } from "../undoStack";
import type { ActionLog } from "./actionLog";
import { groupByFolder, idsOf } from "./affectedMail";
import { type Origin, recordOrigins } from "./origins";

/**
 * Flags, moves and deletes for the whole engine: in the store at once, in the outbox for the server, and as an event
 * to the window. Nothing in this file waits for a server.
 */

const remoteIdsOf = (messages: readonly MessageSummary[]) => messages.map((message) => message.remoteId);

/** Returns a function that restores each message's flags: those in the patch, or all of them. */
export function applyFlags(
  context: EngineContext,
  messages: readonly MessageSummary[],
  patch: Partial<MessageFlags>,
  { undoRestoresAllFlags = false } = {},
): Inverse {
  const { store } = context;
  const before = groupBy(messages, ({ flags }) =>
    JSON.stringify(flags, undoRestoresAllFlags ? null : Object.keys(patch)),
  );
  const flagGroups = [...before].map(([flags, group]) => ({ flags, ids: idsOf(group) }));
  for (const [folderId, group] of groupByFolder(messages)) {
    const { accountId } = group[0]!;
    const ids = idsOf(group);
    store.transaction(() => {
      store.setFlags(ids, patch);
      const remoteIds = remoteIdsOf(group);
      store.enqueue(accountId, "setFlags", { kind: "setFlags", folderId, ids, remoteIds, patch });
    });
    context.announceFolderChange(accountId, folderId);
    context.kick(accountId);
  }
  return () => {
    // Loaded again, since they may be in another folder by now.
    for (const { flags, ids } of flagGroups) applyFlags(context, store.getMessages(ids), JSON.parse(flags));
  };
}

/**
 * Moves messages within their own account, skipping those of other accounts and those already there. Moving ends
 * a snooze. Returns a function that puts each message back.
 */
export function moveTo(
  context: EngineContext,
  messages: readonly MessageSummary[],
  destination: Folder,
): Inverse {
  const { store } = context;
  const { accountId } = destination;
  const movedOut = messages.filter(
    (message) => message.accountId === accountId && message.folderId !== destination.id,
  );
  const origins: Origin[] = [];
  for (const [fromFolderId, group] of groupByFolder(movedOut)) {
    const moved = idsOf(group);
    // Also gives a copy in "All Mail" the labels of the mail in its real folder.
    origins.push(...recordOrigins(context, fromFolderId, group));
    store.transaction(() => {
      store.unsnooze(moved);
      store.moveMessages(moved, destination.id);
      store.enqueue(accountId, "move", {
        kind: "move",
        ids: moved,
        fromFolderId,
        toFolderId: destination.id,
        remoteIds: remoteIdsOf(group),
      });
    });
    context.announceFolderChange(accountId, fromFolderId);
    context.announceFolderChange(accountId, destination.id);
    context.kick(accountId);
  }
  return () => {
    for (const origin of origins) moveBack(context, origin);
  };
}

function moveBack(context: EngineContext, { ids, fromFolderId, returnFolderId }: Origin): void {
  const { store, workers } = context;
  const origin = store.getFolder(returnFolderId);
  if (!origin) return;
  moveTo(context, store.getMessages(ids), origin);
  if (returnFolderId === fromFolderId) return;
  // The mail was moved as a copy in a virtual folder, such as "All Mail". Only the server knows what became of the
  // original, and when the virtual folder lists the mail again.
  for (const id of [returnFolderId, fromFolderId]) void workers.get(origin.accountId)?.syncFolderById(id);
}

const ROLES = {
  archive: "archive",
  trash: "trash",
  spam: "spam",
  inbox: "inbox",
  notSpam: "inbox",
} as const satisfies Record<Exclude<MailMove["kind"], "move">, FolderRole>;

export const isMove = (op: BulkOp): op is MailMove => op.kind === "move" || op.kind in ROLES;

/** Where a move takes an account's mail: null when it has no such folder, or the folder is another account's. */
export function destinationOf({ store }: EngineContext, move: MailMove, accountId: string): Folder | null {
  if (move.kind === "move") {
    const folder = store.getFolder(move.folderId);
    return folder?.accountId === accountId ? folder : null;
  }
  const folder = store.findFolderByRole(accountId, ROLES[move.kind]);
  // An account without an Archive folder archives to its All Mail folder.
  return folder ?? (move.kind === "archive" ? store.findFolderByRole(accountId, "all") : null);
}

/**
 * What to do with an account that lacks the folder, such as Trash. "fail" throws, and mail of earlier accounts stays
 * moved.
 */
export type IfNoFolder = "fail" | "skip";

/** Moves each message to its own account's destination. */
export function moveMail(
  context: EngineContext,
  messages: readonly MessageSummary[],
  move: MailMove,
  log: ActionLog,
  ifNoFolder: IfNoFolder,
): void {
  for (const [accountId, group] of groupBy(messages, (message) => message.accountId)) {
    const destination = destinationOf(context, move, accountId);
    if (destination) log.addUndo(moveTo(context, group, destination), group.length);
    // A chosen folder of another account is no failure, since mail never moves between accounts.
    else if (ifNoFolder === "skip" || move.kind === "move") log.noDestinationCount += group.length;
    else {
      const role = ROLES[move.kind];
      throw new CodedError("no-folder-of-role", `This account has no ${role} folder`, role);
    }
  }
}

/** Hides messages until the server has deleted them; if it keeps refusing, they show again. */
export function deleteForever(context: EngineContext, messages: readonly MessageSummary[]): void {
  const { store } = context;
  for (const [folderId, group] of groupByFolder(messages)) {
    const { accountId } = group[0]!;
    const deleted = idsOf(group);
    store.transaction(() => {
      store.unsnooze(deleted);
      store.setFlags(deleted, { deleted: true });
      const remoteIds = remoteIdsOf(group);
      store.enqueue(accountId, "delete", { kind: "delete", folderId, ids: deleted, remoteIds });
    });
    context.announceFolderChange(accountId, folderId);
    context.kick(accountId);
  }
}
