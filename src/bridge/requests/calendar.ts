import type { InviteResponse, InviteResponseInput } from "../../common/records/calendar";

export interface CalendarRequests {
  respond(answer: InviteResponseInput): { undoUntil: string | null; response: InviteResponse | null };
  response(accountId: string, uid: string): InviteResponse | null;
}
