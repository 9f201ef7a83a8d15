import type { InviteResponse, InviteResponseInput } from "../../common/records/calendar";

export interface CalendarRequests {
  respond(answer: InviteResponseInput): { undoUntil: string | null; response: InviteResponse | null };
  /** The answer given earlier. `uid` is the event's `eventKey`, which can also mean one occurrence of a series. */
  response(accountId: string, uid: string): InviteResponse | null;
}
