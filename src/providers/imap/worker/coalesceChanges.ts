import { entriesOf, type OutboxItem, withEntries } from "../../../common/records/outbox";
import type { MailDb } from "../../../core/mailDb";
import { toUids } from "../uids";
import { isMailChange, type MailChange } from "./mailChanges";

/** A server takes about as long for one message as for hundreds, but very large commands risk a time-out. */
const MESSAGES_MAX = 1000;

/**
 * Merges the rows directly after this one into it, if they make the same change in the same folder. A change that
 * must wait for an earlier one stays where it is.
 */
export function coalesceChanges(
  db: MailDb,
  item: OutboxItem,
  mustWait: (change: MailChange) => boolean,
): OutboxItem {
  const { id, accountId, payload, attempts } = item;
  if (!payload || !isMailChange(payload) || attempts > 0 || !hasAllUids(payload)) return item;
  const rows = db.listOutbox(accountId);
  const changes: MailChange[] = [payload];
  const joined: string[] = [];
  let count = payload.ids.length;
  for (const next of rows.slice(rows.findIndex((row) => row.id === id) + 1)) {
    // A row that has failed is retried alone.
    if (!next.payload || !isMailChange(next.payload) || next.attempts > 0) break;
    if (!hasAllUids(next.payload) || mustWait(next.payload)) break;
    count += next.payload.ids.length;
    if (count > MESSAGES_MAX || changeKey(next.payload) !== changeKey(payload)) break;
    changes.push(next.payload);
    joined.push(next.id);
  }
  if (joined.length === 0) return item;

  const all = withEntries(payload, changes.flatMap(entriesOf));
  try {
    db.transaction(() => {
      db.updateOutboxPayload(id, all);
      for (const done of joined) db.removeOutbox(done);
    });
  } catch {
    // With a full disk each row is sent alone.
    return item;
  }
  return { ...item, payload: all };
}

/**
 * A message without a UID must be searched for. If that fails, its row fails, and other changes should not fail with
 * it. For unconfirmed rows, one search finds all.
 */
const hasAllUids = (change: MailChange) =>
  (change.kind === "move" && change.isUnconfirmed) ||
  toUids(change.remoteIds).length === change.remoteIds.length;

/** The change itself, without the mail that it applies to. */
function changeKey({
  ids: _ids,
  remoteIds: _remoteIds,
  messageIds: _messageIds,
  ...work
}: MailChange): string {
  return JSON.stringify(work);
}
