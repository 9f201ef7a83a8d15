export const INVITE_METHODS = [
  "REQUEST",
  "CANCEL",
  "REPLY",
  "PUBLISH",
  "ADD",
  "REFRESH",
  "COUNTER",
  "DECLINECOUNTER",
] as const;
export type InviteMethod = (typeof INVITE_METHODS)[number];

export const PARTSTATS = ["NEEDS-ACTION", "ACCEPTED", "DECLINED", "TENTATIVE", "DELEGATED"] as const;
export type PartStat = (typeof PARTSTATS)[number];

export interface CalendarPerson {
  /** Lower case; may be empty. */
  email: string;
  name: string;
}

export interface CalendarAttendee extends CalendarPerson {
  partstat: PartStat | "UNKNOWN";
  role: string | null;
  rsvp: boolean;
}

export interface CalendarDate {
  /** In UTC. An all-day value starts at local midnight. */
  iso: string;
  allDay: boolean;
  tzid: string | null;
  /** "YYYY-MM-DD" of an all-day value. */
  date: string | null;
  /** The content line as read, written back unchanged in replies. */
  raw: string;
}

export interface CalendarEvent {
  uid: string;
  summary: string;
  description: string;
  location: string;
  start: CalendarDate | null;
  end: CalendarDate | null;
  organizer: CalendarPerson | null;
  attendees: CalendarAttendee[];
  sequence: number;
  rrule: string | null;
  recurrenceIdRaw: string | null;
  status: string | null;
  dtstamp: string | null;
}

export interface CalendarInvite {
  method: InviteMethod | "UNKNOWN";
  prodId: string | null;
  events: CalendarEvent[];
}

/** The user's answer to an invitation found in a message's attachment. */
export interface InviteResponseInput {
  messageId: string;
  attachmentId: string;
  uid: string;
  partstat: "ACCEPTED" | "TENTATIVE" | "DECLINED";
}

/** The user's answer to a calendar invitation; one per account and event. */
export interface InviteResponse {
  accountId: string;
  /** The result of `eventKey`: the event's UID, followed by the RECURRENCE-ID if it is one occurrence of a series. */
  uid: string;
  partstat: string;
  /** The event's SEQUENCE that was answered. */
  sequence: number;
  respondedAt: string;
}
