import { cleanName, uniqueEmails } from "../../common/addresses";
import { unescapeText } from "../../common/contentLines";
import type { ContactInput } from "../../common/records/contacts";
import { indexOfUnquoted } from "../indexOfUnquoted";
import { okPhoto } from "./photo";
import type { VCard } from "./vcard";

/** A card as parsed; not every card has a UID. */
export interface ParsedVCard extends Omit<VCard, "uid"> {
  uid: string | null;
}

interface Property {
  name: string;
  parameters: Map<string, string[]>;
  value: string;
}

const PROPERTIES_MAX = 1000;
const LINE_MAX = 128 * 1024;
const LINES_BATCH = 1000;
const ENCODINGS = ["BASE64", "QUOTED-PRINTABLE", "8BIT", "B"];
const PHOTO_TYPES: Record<string, string> = {
  JPEG: "jpeg",
  JPG: "jpeg",
  PNG: "png",
  GIF: "gif",
  WEBP: "webp",
};

/**
 * The complete cards of a text in vCard 2.1, 3.0 or 4.0. Unreadable parts are skipped. One card at a time,
 * since a file can be long. Yields null during a very long card, so that the caller can pause there too.
 */
export function* parseVCards(text: string): Generator<ParsedVCard | null, void> {
  let card: Property[] | null = null;
  for (const line of logicalLines(text.replace(/^\uFEFF/, ""))) {
    if (line === null) {
      yield null;
      continue;
    }
    const mark = line.length < 100 ? line.trim().toUpperCase() : "";
    if (mark === "BEGIN:VCARD") {
      card = [];
    } else if (mark === "END:VCARD") {
      if (card) yield toCard(card);
      card = null;
    } else {
      const property = card && card.length < PROPERTIES_MAX && parseProperty(line);
      if (property) card?.push(property);
    }
  }
}

/**
 * Converts a card for the address book. `collection` is the server's address book that it comes from, or "vcf" for an
 * imported card. A card without an id gets a key derived from its content.
 */
export function vcardToInput(
  card: ParsedVCard,
  collection: string,
  sourceId?: string,
  etag: string | null = null,
): ContactInput {
  const { uid, ...fields } = card;
  return { ...fields, collection, sourceId: sourceId || uid || contactKey(card), etag };
}

/** A key for a contact that has none of its own; it is the same at every import. */
export const contactKey = ({ emails, name, phones }: Pick<VCard, "emails" | "name" | "phones">): string =>
  [emails[0] ?? "", name, phones[0] ?? ""].join("|");

/** Joins lines that were folded for transport. Each is cut to the length that the largest picture needs. */
function* logicalLines(text: string): Generator<string | null, void> {
  let pieces: string[] = [];
  let length = 0;
  let isQuotedPrintable = false;
  let count = 0;
  for (const [, physicalLine = ""] of text.matchAll(/([^\r\n]*)(?:\r\n|\r|\n|$)/g)) {
    if (++count % LINES_BATCH === 0) yield null;
    const last = pieces.at(-1);
    const isSoftBreak = isQuotedPrintable && last?.endsWith("=");
    if (isSoftBreak) pieces[pieces.length - 1] = last!.slice(0, -1);
    const isContinued = isSoftBreak || (last !== undefined && /^[ \t]/.test(physicalLine));
    if (!isContinued) {
      yield* joinPieces(pieces);
      pieces = [];
      length = 0;
      isQuotedPrintable = /^[^:]*;(?:ENCODING=)?QUOTED-PRINTABLE[;:]/i.test(physicalLine);
    }
    if (length > LINE_MAX) continue;
    pieces.push(physicalLine.slice(isContinued && !isSoftBreak ? 1 : 0, LINE_MAX));
    length += physicalLine.length;
  }
  yield* joinPieces(pieces);
}

function* joinPieces(pieces: string[]): Generator<string, void> {
  const line = pieces.join("");
  if (line.trim()) yield line;
}

function parseProperty(line: string): Property | null {
  const colon = indexOfUnquoted(line, ":", 0, '"');
  if (colon < 0) return null;
  const [name = "", ...rest] = line.slice(0, colon).split(";");
  const parameters = new Map<string, string[]>();
  for (const piece of rest) {
    const [key, text] = parameterOf(piece);
    const values = text.split(",").map((value) => value.replace(/^"/, "").replace(/"$/, ""));
    const known = parameters.get(key);
    if (!known) parameters.set(key, values);
    else for (const value of values) known.push(value);
  }
  return {
    name: name.slice(name.lastIndexOf(".") + 1).toUpperCase(),
    parameters,
    value: line.slice(colon + 1),
  };
}

/** Version 2.1 leaves out the names of parameters. */
function parameterOf(piece: string): [key: string, text: string] {
  const equals = piece.indexOf("=");
  if (equals >= 0) return [piece.slice(0, equals).toUpperCase(), piece.slice(equals + 1)];
  return [ENCODINGS.includes(piece.toUpperCase()) ? "ENCODING" : "TYPE", piece];
}

const parameter = ({ parameters }: Property, name: string) => parameters.get(name)?.[0]?.toUpperCase();

function decodeValue(property: Property): string {
  if (parameter(property, "ENCODING") !== "QUOTED-PRINTABLE") return property.value;
  const bytes = property.value.replace(/=([\da-f]{2})/gi, (_, code: string) =>
    String.fromCharCode(Number.parseInt(code, 16)),
  );
  return decode(Buffer.from(bytes, "latin1"), parameter(property, "CHARSET"));
}

function decode(bytes: Uint8Array, charset = "utf-8"): string {
  try {
    return new TextDecoder(charset).decode(bytes);
  } catch {
    return new TextDecoder().decode(bytes);
  }
}

const textOf = (property: Property | undefined) => (property ? unescapeText(decodeValue(property)) : "");

/** Names and organisations have parts between semicolons. */
function componentsOf(property: Property | undefined): string[] {
  const parts = [""];
  for (const piece of property ? decodeValue(property).split(/(\\.|;)/) : []) {
    if (piece === ";") parts.push("");
    else parts[parts.length - 1] += piece;
  }
  return parts.map(unescapeText);
}

function toCard(properties: Property[]): ParsedVCard {
  const all = (name: string) => properties.filter((property) => property.name === name);
  const first = (name: string) => properties.find((property) => property.name === name);
  const emails = all("EMAIL").sort((a, b) => Number(isPreferred(b)) - Number(isPreferred(a)));
  const phones = all("TEL").map((property) => textOf(property).trim().replace(/^tel:/i, "").trim());
  return {
    uid: textOf(first("UID")).trim() || null,
    name: cleanName(textOf(first("FN"))) || nameOf(first("N")),
    emails: uniqueEmails(emails.map(textOf)),
    phones: [...new Set(phones)].filter((phone) => phone),
    company: (componentsOf(first("ORG"))[0] ?? "").trim(),
    photo: photoOf(first("PHOTO")),
  };
}

function isPreferred({ parameters }: Property): boolean {
  const types = parameters.get("TYPE") ?? [];
  return types.some((type) => type.toLowerCase() === "pref") || parameters.get("PREF")?.[0] === "1";
}

function nameOf(property: Property | undefined): string {
  const [family, given, middle, prefix, suffix] = componentsOf(property);
  return cleanName([prefix, given, middle, family, suffix].filter((part) => part).join(" "));
}

/** Only pictures embedded in the card: nothing is fetched. */
function photoOf(property: Property | undefined): string | null {
  if (!property) return null;
  const text = textOf(property).trim();
  if (/^data:/i.test(text)) return okPhoto(text) ? text : null;
  if (!["B", "BASE64"].includes(parameter(property, "ENCODING") ?? "")) return null;
  const type = PHOTO_TYPES[(parameter(property, "TYPE") ?? "JPEG").replace(/^IMAGE\//, "")];
  const photo = `data:image/${type};base64,${text.replace(/\s/g, "")}`;
  return type && okPhoto(photo) ? photo : null;
}
