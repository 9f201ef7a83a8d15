import type { InviteAnswer, InviteResponse } from "../../common/records/calendar";

export interface CalendarRequests {
  respond(answer: InviteAnswer): { undoUntil: string | null; response: InviteResponse | null };
  response(accountId: string, uid: string): InviteResponse | null;
}
