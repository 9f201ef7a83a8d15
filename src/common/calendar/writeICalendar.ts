import { escapeText, foldLine } from "../contentLines";
import type { CalendarEvent, InviteResponseInput } from "../records/calendar";
import type { EmailAddress } from "../records/messages";
import { toICalUtc } from "./dates";
import { parseICalendar } from "./parseICalendar";

const PRODUCT = "-//Kestro Vandu//Nuvelo Mail//EN";

type Answer = InviteResponseInput["partstat"];

interface ReplyInput {
  event: CalendarEvent;
  attendee: EmailAddress;
  partstat: Answer;
  now?: Date;
}

/** The reply to an organizer. Dates go back exactly as they came. */
export function buildReply({ event, attendee, partstat, now = new Date() }: ReplyInput): string {
  return writeLines([
    "BEGIN:VCALENDAR",
    `PRODID:${PRODUCT}`,
    "VERSION:2.0",
    "METHOD:REPLY",
    "BEGIN:VEVENT",
    `UID:${event.uid}`,
    `DTSTAMP:${toICalUtc(now)}`,
    `SEQUENCE:${event.sequence}`,
    event.organizer && personLine("ORGANIZER", event.organizer),
    personLine("ATTENDEE", attendee, `;PARTSTAT=${partstat}`),
    event.start?.raw,
    event.end?.raw,
    event.recurrenceIdRaw,
    event.summary && `SUMMARY:${escapeText(event.summary)}`,
    "REQUEST-STATUS:2.0;Success",
    "END:VEVENT",
    "END:VCALENDAR",
  ]);
}

interface RequestInput {
  uid: string;
  summary: string;
  start: Date;
  end: Date;
  organizer: EmailAddress;
  attendees: readonly EmailAddress[];
  location?: string;
  description?: string;
}

/** The text that invites people to a meeting. */
export function buildRequest(input: RequestInput): string {
  const inviteeParams = ";ROLE=REQ-PARTICIPANT;PARTSTAT=NEEDS-ACTION;RSVP=TRUE";
  return writeLines([
    "BEGIN:VCALENDAR",
    `PRODID:${PRODUCT}`,
    "VERSION:2.0",
    "METHOD:REQUEST",
    "BEGIN:VEVENT",
    `UID:${input.uid}`,
    `DTSTAMP:${toICalUtc(new Date())}`,
    `DTSTART:${toICalUtc(input.start)}`,
    `DTEND:${toICalUtc(input.end)}`,
    "SEQUENCE:0",
    "STATUS:CONFIRMED",
    `SUMMARY:${escapeText(input.summary)}`,
    input.description && `DESCRIPTION:${escapeText(input.description)}`,
    input.location && `LOCATION:${escapeText(input.location)}`,
    personLine("ORGANIZER", input.organizer),
    ...input.attendees.map((attendee) => personLine("ATTENDEE", attendee, inviteeParams)),
    "END:VEVENT",
    "END:VCALENDAR",
  ]);
}

/** Updates our own invitation just before sending: the letter's guests or sender may have changed since it was written. */
export function readdressInvite(
  invitation: string,
  organizer: EmailAddress,
  attendees: readonly EmailAddress[],
) {
  const event = parseICalendar(invitation).events[0]!;
  const [start, end] = [event.start!, event.end!].map(({ iso }) => new Date(iso)) as [Date, Date];
  return buildRequest({ ...event, start, end, organizer, attendees });
}

const LABEL: Record<Answer, string> = {
  ACCEPTED: "Accepted",
  TENTATIVE: "Tentative",
  DECLINED: "Declined",
};
const VERB: Record<Answer, string> = {
  ACCEPTED: "accepted",
  TENTATIVE: "tentatively accepted",
  DECLINED: "declined",
};
const titleOf = (summary: string) => withoutControls(summary) || "(no subject)";

/** The subject of the mail that answers an invitation. */
export const replySubject = (partstat: Answer, summary: string): string =>
  `${LABEL[partstat]}: ${titleOf(summary)}`;

export function replyBodyText(partstat: Answer, event: CalendarEvent, attendee: EmailAddress): string {
  const who = attendee.name ? `${attendee.name} (${attendee.email})` : attendee.email;
  return `${who} has ${VERB[partstat]} this invitation: ${titleOf(event.summary)}`;
}

/** A line break in a subject or a name would let the sender inject a header or a calendar line. */
const withoutControls = (text: string) => text.replace(/[\u0000-\u001f\u007f]+/g, " ").trim();

function personLine(property: string, { name, email }: EmailAddress, params = ""): string {
  const safeName = withoutControls(name.replaceAll('"', ""));
  return `${property}${safeName && `;CN="${safeName}"`}${params}:mailto:${withoutControls(email)}`;
}

function writeLines(lines: readonly (string | null | undefined)[]): string {
  return lines
    .filter((line) => line)
    .map((line) => `${foldLine(line!)}\r\n`)
    .join("");
}
