import type { InviteResponse } from "../../common/records/calendar";
import { num, str } from "../store/rows";
import { SENDER_EMAIL } from "../store/senderSql";
import { upsertRow } from "../store/writeRow";
import type { MailStore } from "./mailStore";

const CALENDARS_MAX = 50;
/** Invitations are a few thousand bytes long. */
const CALENDAR_BYTES_MAX = 500_000;

export function getInviteResponse(store: MailStore, accountId: string, uid: string): InviteResponse | null {
  const row = store
    .stmt("SELECT * FROM invite_responses WHERE account_id = ? AND uid = ?")
    .get(accountId, uid);
  return row
    ? {
        accountId,
        uid,
        partstat: str(row.partstat),
        sequence: num(row.sequence),
        respondedAt: str(row.responded_at),
      }
    : null;
}

export function setInviteResponse(store: MailStore, response: InviteResponse): void {
  const { accountId: account_id, uid, partstat, sequence, respondedAt: responded_at } = response;
  const row = { account_id, uid, partstat, sequence, responded_at };
  upsertRow(store, "invite_responses", row, { key: ["account_id", "uid"] });
}

/**
 * The ids of the newest calendar files that an address has sent since a given time. Mail that is in Spam or
 * failed the sender check is left out, since its sender may be forged.
 */
export function listCalendarFileIds(
  store: MailStore,
  accountId: string,
  sender: string,
  since: string,
): string[] {
  return store
    .stmt(
      `SELECT attachments.id FROM attachments CROSS JOIN messages ON messages.id = attachments.message_id
        WHERE mime_type = 'text/calendar' AND attachments.size < ${CALENDAR_BYTES_MAX}
          AND account_id = ? AND ${SENDER_EMAIL} = ? AND date >= ?
          AND folder_id NOT IN (SELECT id FROM folders WHERE role = 'spam')
          AND instr(risk_json, '"code":"auth-fail"') = 0
        ORDER BY date DESC LIMIT ${CALENDARS_MAX}`,
    )
    .all(accountId, sender.toLowerCase(), since)
    .map(({ id }) => str(id));
}
