import { unescapeText } from "../contentLines";
import { withoutBidiOverrides } from "../html/withoutInvisibleChars";
import {
  type CalendarAttendee,
  type CalendarEvent,
  type CalendarInvite,
  type CalendarPerson,
  INVITE_METHODS,
  PARTSTATS,
} from "../records/calendar";
import { endAfter, readCalendarDate, readDuration } from "./dates";
import { type EmbeddedZones, readEmbeddedZones } from "./embeddedZones";

export interface ContentLine {
  name: string;
  params: ReadonlyMap<string, string>;
  value: string;
  raw: string;
}

/** The content between a BEGIN and its END. */
export interface Component {
  name: string;
  /** Its own lines, without those of the components inside it. */
  lines: ContentLine[];
  isComplete: boolean;
}

/** No legitimate invitation has more lines, and reading and showing them blocks the window. */
const LINES_MAX = 10_000;
const LINE_LENGTH_MAX = 10_000;
/** The limit before lines are unfolded. A file embedded in an invitation takes a great many. */
const FOLDED_LINES_MAX = 400_000;

/** Reads an invitation. Never throws: unreadable parts are skipped. */
export function parseICalendar(text: string): CalendarInvite {
  const invite: CalendarInvite = { method: "UNKNOWN", prodId: null, events: [] };
  const components = readComponents(text);
  const zones = readEmbeddedZones(components);
  for (const { name, lines, isComplete } of components) {
    if (name === "VCALENDAR") readCalendar(invite, lines);
    if (name === "VEVENT" && isComplete) invite.events.push(readEvent(lines, zones));
  }
  return invite;
}

/** The meeting itself rather than a moved occurrence of it: a series can come with both, in any order. */
export const mainEvent = (events: readonly CalendarEvent[]): CalendarEvent | undefined =>
  events.find(({ recurrenceIdRaw }) => !recurrenceIdRaw) ?? events[0];

/** The address to send an answer to. Some calendars identify the organizer by a number, or not at all. */
export const organizerAddress = ({ organizer }: CalendarEvent): string | null =>
  organizer?.email.includes("@") ? organizer.email : null;

export const isCancelled = ({ method }: CalendarInvite, { status }: CalendarEvent): boolean =>
  method === "CANCEL" || status === "CANCELLED";

/** Identifies an event, or one occurrence of a series. The user's answer is stored under this key. */
export const eventKey = ({ uid, recurrenceIdRaw }: CalendarEvent): string =>
  recurrenceIdRaw ? `${uid} ${recurrenceIdRaw}` : uid;

function readComponents(text: string): Component[] {
  const components: Component[] = [];
  const openComponents: Component[] = [];
  for (const rawLine of unfold(text)) {
    const line = parseContentLine(withoutBidiOverrides(rawLine.slice(0, LINE_LENGTH_MAX)));
    if (line?.name === "BEGIN") {
      const component = { name: plainValue(line), lines: [], isComplete: false };
      components.push(component);
      openComponents.push(component);
    } else if (line?.name === "END") {
      const name = plainValue(line);
      const at = openComponents.findLastIndex((component) => component.name === name);
      if (at < 0) continue;
      openComponents[at]!.isComplete = true;
      openComponents.length = at;
    } else if (line) openComponents.at(-1)?.lines.push(line);
  }
  return components;
}

const plainValue = ({ value }: ContentLine) => value.trim().toUpperCase();

function readCalendar(invite: CalendarInvite, lines: readonly ContentLine[]): void {
  for (const line of lines) {
    if (line.name === "METHOD") {
      invite.method = INVITE_METHODS.find((known) => known === plainValue(line)) ?? "UNKNOWN";
    }
    if (line.name === "PRODID") invite.prodId = unescapeText(line.value.trim());
  }
}

function readEvent(lines: readonly ContentLine[], zones: EmbeddedZones): CalendarEvent {
  // The last line with a given name wins, and only attendees can repeat, so endless duplicates cost no time.
  const lastByName = new Map(lines.map((line) => [line.name, line]));
  const fieldOf = (name: string) => lastByName.get(name)?.value.trim();
  const textOf = (name: string) => unescapeText(lastByName.get(name)?.value ?? "").trim();
  const dateOf = (name: string) => {
    const line = lastByName.get(name);
    return line ? readCalendarDate(line, zones) : null;
  };
  const start = dateOf("DTSTART");
  const durationMs = readDuration(fieldOf("DURATION") ?? "");
  const organizer = lastByName.get("ORGANIZER");
  const sequence = Number(fieldOf("SEQUENCE"));
  return {
    uid: fieldOf("UID") ?? "",
    summary: textOf("SUMMARY"),
    description: textOf("DESCRIPTION"),
    location: textOf("LOCATION"),
    start,
    end: dateOf("DTEND") ?? (start && durationMs !== null ? endAfter(start, durationMs) : null),
    organizer: organizer ? readPerson(organizer) : null,
    attendees: lines
      .filter(({ name }) => name === "ATTENDEE")
      .map(readAttendee)
      .filter(({ email }) => email),
    sequence: Number.isFinite(sequence) ? sequence : 0,
    rrule: fieldOf("RRULE") ?? null,
    recurrenceIdRaw: lastByName.get("RECURRENCE-ID")?.raw ?? null,
    status: fieldOf("STATUS")?.toUpperCase() ?? null,
    dtstamp: dateOf("DTSTAMP")?.iso ?? null,
  };
}

/** Joins lines that were folded for transport. */
function unfold(text: string): string[] {
  const lines: string[] = [];
  const folded = text.replace(/^\uFEFF/, "").matchAll(/[^\r\n]+/g);
  let foldedCount = 0;
  for (const [foldedLine] of folded) {
    const last = lines.length - 1;
    const isContinuation = last >= 0 && /^[ \t]/.test(foldedLine);
    if (++foldedCount > FOLDED_LINES_MAX || (!isContinuation && lines.length === LINES_MAX)) break;
    if (!isContinuation) lines.push(foldedLine);
    else if (lines[last]!.length < LINE_LENGTH_MAX) lines[last] += foldedLine.slice(1);
  }
  return lines;
}

function parseContentLine(raw: string): ContentLine | null {
  const head = splitHead(raw);
  const name = head?.pieces[0]?.trim().toUpperCase();
  if (!head || !name) return null;
  const params = new Map<string, string>();
  for (const piece of head.pieces.slice(1)) {
    const [, key, value] = /^([^=]*)=(.*)$/.exec(piece) ?? [];
    if (key?.trim()) params.set(key.trim().toUpperCase(), value!.trim().replace(/^"/, "").replace(/"$/, ""));
  }
  return { name, params, value: raw.slice(head.length), raw };
}

/**
 * The name and parameters up to the colon before the value; inside double quotes ";" and ":" are plain text.
 */
function splitHead(raw: string): { pieces: string[]; length: number } | null {
  const pieces: string[] = [];
  let isQuoted = false;
  let from = 0;
  for (let at = 0; at < raw.length; at++) {
    const character = raw[at];
    if (character === '"') isQuoted = !isQuoted;
    if (isQuoted || (character !== ";" && character !== ":")) continue;
    pieces.push(raw.slice(from, at));
    from = at + 1;
    if (character === ":") return { pieces, length: from };
  }
  return null;
}

function readPerson({ value, params }: ContentLine): CalendarPerson {
  const email = value
    .trim()
    .replace(/^mailto:/i, "")
    .toLowerCase();
  const name = params.get("CN")?.trim() ?? "";
  return { email, name: name.toLowerCase() === email ? "" : name };
}

function readAttendee(line: ContentLine): CalendarAttendee {
  const { params } = line;
  const partstat = (params.get("PARTSTAT") ?? "NEEDS-ACTION").toUpperCase();
  return {
    ...readPerson(line),
    partstat: PARTSTATS.find((known) => known === partstat) ?? "UNKNOWN",
    role: params.get("ROLE") ?? null,
    rsvp: params.get("RSVP")?.toUpperCase() === "TRUE",
  };
}
