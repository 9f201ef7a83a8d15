import { cleanName, uniqueEmails } from "../../common/addresses";
import type { ContactInput } from "../../common/records/contacts";
import { contactKey } from "./readVCards";

const FIELD_MAX = 10_000;
const FIELDS_MAX = 1000;
const FIELDS_BATCH = 5000;
const DELIMITERS = [",", ";", "\t"];

/** The column names that spreadsheet exports use; the first one present wins. */
const COLUMNS = {
  name: ["name", "display name", "full name", "file as"],
  first: ["first name", "given name", "first"],
  middle: ["middle name", "additional name", "middle"],
  last: ["last name", "family name", "surname", "last"],
  company: ["company", "organization name", "organization 1 name", "organisation", "organization"],
};

/**
 * The rows that aren't empty, one at a time, since a file can be long. Yields null during a very long row, so
 * that the caller can pause there too. Content too long for any real contact is cut off.
 */
export function* parseCsv(text: string): Generator<string[] | null, void> {
  const source = text.replace(/^\uFEFF/, "");
  const delimiter = delimiterOf(source);
  const fieldEnd = new RegExp(`[${delimiter}\\r\\n]`, "g");
  let row: string[] = [];
  let count = 0;
  for (let at = 0; at <= source.length; ) {
    const quoted = source[at] === '"' ? yield* readQuoted(source, at + 1) : { field: "", end: at };
    fieldEnd.lastIndex = quoted.end;
    const end = fieldEnd.exec(source)?.index ?? source.length;
    if (row.length < FIELDS_MAX) {
      row.push((quoted.field + source.slice(quoted.end, end)).slice(0, FIELD_MAX));
    }
    if (++count % FIELDS_BATCH === 0) yield null;
    if (source[end] !== delimiter) {
      if (row.some((field) => field !== "")) yield row;
      row = [];
    }
    at = end + (source.startsWith("\r\n", end) ? 2 : 1);
  }
}

/** Reads up to the closing quotation mark; a doubled one is a literal quotation mark. */
function* readQuoted(source: string, from: number): Generator<null, { field: string; end: number }> {
  const pieces: string[] = [];
  for (let at = from; ; ) {
    const quote = source.indexOf('"', at);
    pieces.push(source.slice(at, quote < 0 ? source.length : quote));
    if (quote < 0) return { field: pieces.join(""), end: source.length };
    if (source[quote + 1] !== '"') return { field: pieces.join(""), end: quote + 1 };
    pieces.push('"');
    at = quote + 2;
    if (pieces.length % FIELDS_BATCH === 0) yield null;
  }
}

function delimiterOf(source: string): string {
  const header = firstLineOf(source);
  const counts = DELIMITERS.map((delimiter) => header.split(delimiter).length);
  return DELIMITERS[counts.indexOf(Math.max(...counts))]!;
}

export const firstLineOf = (text: string): string => /^[^\n]*/.exec(text)![0].replace(/\r$/, "");

/** The contacts of a spreadsheet: those rows that have an address or a telephone number. */
export function* csvToContacts(text: string): Generator<ContactInput | null, void> {
  let columns: Columns | null = null;
  const timesSeen = new Map<string, number>();
  const taken = new Set<string>();
  for (const row of parseCsv(text)) {
    if (!row || !columns) {
      columns ??= row && columnsOf(row);
      yield null;
      continue;
    }
    const contact = toContact(
      row.map((cell) => cell.trim()),
      columns,
    );
    if (contact.emails.length === 0 && contact.phones.length === 0) continue;
    const key = contactKey(contact);
    let sourceId = key;
    for (let n = (timesSeen.get(key) ?? 1) + 1; taken.has(sourceId); n++) {
      sourceId = `${key}#${n}`;
      timesSeen.set(key, n);
    }
    taken.add(sourceId);
    yield { sourceId, collection: "csv", etag: null, photo: null, ...contact };
  }
}

type Columns = ReturnType<typeof columnsOf>;

function columnsOf(header: readonly string[]) {
  const titles = header.map((title) =>
    title
      .trim()
      .toLowerCase()
      .replace(/[\s_-]+/g, " "),
  );
  const findColumn = (names: readonly string[]) => {
    const title = names.find((name) => titles.includes(name));
    return title === undefined ? -1 : titles.indexOf(title);
  };
  const findColumns = (isWanted: (title: string) => boolean) =>
    titles.flatMap((title, column) => (isWanted(title) ? [column] : []));
  return {
    name: findColumn(COLUMNS.name),
    parts: [COLUMNS.first, COLUMNS.middle, COLUMNS.last].map(findColumn),
    company: findColumn(COLUMNS.company),
    emails: findColumns((title) => /e ?mail/.test(title) && !/type|label|display|primary\?/.test(title)),
    phones: findColumns((title) => /phone(?!tic)|mobile|tel\b/.test(title) && !/type|label/.test(title)),
  };
}

function toContact(row: readonly string[], columns: Columns) {
  const cell = (column: number) => row[column] ?? "";
  const parts = columns.parts.map(cell).filter((part) => part);
  const emails = columns.emails.flatMap((column) => cell(column).split(/\s*(?::::|;)\s*/));
  const phones = columns.phones.flatMap((column) => cell(column).split(":::")).map((phone) => phone.trim());
  return {
    name: cleanName(cell(columns.name)) || cleanName(parts.join(" ")),
    emails: uniqueEmails(emails),
    phones: [...new Set(phones)].filter((phone) => phone),
    company: cell(columns.company),
  };
}
