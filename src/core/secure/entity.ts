// Signatures cover exact bytes. A raw message is handled here as text with one character per byte (latin1),
// and nothing is folded, re-encoded or reordered unless it has to be.

export interface SplitMessage {
  /** The headers that stay outside any protection, each ending in CRLF. */
  outerHeaders: string;
  /** The part that is signed or encrypted: Content-* headers, an empty line, the body. */
  entity: string;
}

interface ContentType {
  type: string;
  params: Map<string, string>;
}

export function bytesToText(bytes: Uint8Array): string {
  return asBuffer(bytes).toString("latin1");
}

export function asBuffer(bytes: Uint8Array): Buffer {
  return Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength);
}

export function textToBytes(text: string): Buffer {
  return Buffer.from(text, "latin1");
}

export function toCrlf(text: string): string {
  return /\r(?!\n)|(?<!\r)\n/.test(text) ? text.replace(/\r\n|\r|\n/g, "\r\n") : text;
}

export function splitHeadersAndBody(text: string): { headerLines: string[]; body: string } {
  const crlf = toCrlf(text);
  const end = crlf.indexOf("\r\n\r\n");
  return {
    headerLines: logicalLines(end < 0 ? crlf : crlf.slice(0, end)),
    body: end < 0 ? "" : crlf.slice(end + 4),
  };
}

function logicalLines(headerBlock: string): string[] {
  const lines: string[] = [];
  for (const line of headerBlock.split("\r\n")) {
    if (line === "") continue;
    if (/^[ \t]/.test(line) && lines.length > 0) lines.push(`${lines.pop()}\r\n${line}`);
    else lines.push(line);
  }
  return lines;
}

export function splitMessage(raw: Uint8Array | string): SplitMessage {
  const text = typeof raw === "string" ? raw : bytesToText(raw);
  const { headerLines, body } = splitHeadersAndBody(text);
  const outer: string[] = [];
  const entity: string[] = [];
  for (const line of headerLines) {
    // Drop malformed lines: a program that trims too much could mistake one for a different header.
    if (!isWellNamed(line) || isHeader(line, "MIME-Version")) continue;
    (isEntityHeader(line) ? entity : outer).push(line);
  }
  if (!entity.some((line) => isHeader(line, "Content-Type"))) {
    entity.unshift("Content-Type: text/plain; charset=utf-8");
  }
  return { outerHeaders: joinLines(outer), entity: `${joinLines(entity)}\r\n${body}` };
}

const isWellNamed = (line: string) => /^[!-9;-~]+[ \t]*:/.test(line);

function isEntityHeader(line: string): boolean {
  return /^(mime-version|content-[a-z-]+)\s*:/i.test(line);
}

function isHeader(line: string, name: string): boolean {
  const colon = line.indexOf(":");
  return colon > 0 && line.slice(0, colon).trimEnd().toLowerCase() === name.toLowerCase();
}

function joinLines(lines: string[]): string {
  return lines.map((line) => `${line}\r\n`).join("");
}

export function headerValue(message: Uint8Array | string, name: string): string | null {
  const line = logicalLines(headerBlock(message)).find((candidate) => isHeader(candidate, name));
  if (line === undefined) return null;
  return line
    .slice(line.indexOf(":") + 1)
    .replace(/\r\n[ \t]+/g, " ")
    .trim();
}

/** Stops at the first empty line, since for most messages only the headers are needed. */
function headerBlock(message: Uint8Array | string): string {
  const whole = typeof message === "string" ? message : asBuffer(message);
  const end = whole.indexOf("\r\n\r\n");
  const block = end < 0 ? whole : whole.slice(0, end);
  const text = toCrlf(typeof block === "string" ? block : bytesToText(block));
  return text.split("\r\n\r\n", 1)[0] ?? "";
}

function parseContentType(value: string | null): ContentType {
  const params = new Map<string, string>();
  if (!value) return { type: "text/plain", params };
  const [type = "", ...pieces] = value.split(";");
  for (const piece of pieces) {
    const equals = piece.indexOf("=");
    if (equals < 0) continue;
    const text = piece.slice(equals + 1).trim();
    const quoted = /^"((?:\\.|[^"\\])*)"/s.exec(text)?.[1];
    params.set(piece.slice(0, equals).trim().toLowerCase(), (quoted ?? text).replace(/\\(.)/gs, "$1"));
  }
  return { type: type.trim().toLowerCase(), params };
}

export function topContentType(message: Uint8Array | string): ContentType {
  return parseContentType(headerValue(message, "Content-Type"));
}

/** Returns the parts verbatim, so that a signed part keeps every byte. */
export function splitMultipart(body: string, boundary: string): string[] {
  const text = toCrlf(body);
  const escaped = boundary.replace(/[\\^$.*+?()[\]{}|]/g, "\\$&");
  const delimiter = new RegExp(`(?:^|\\r\\n)--${escaped}(--)?[ \\t]*(?=\\r\\n|$)`, "g");
  const parts: string[] = [];
  let start: number | null = null;
  for (const match of text.matchAll(delimiter)) {
    // An empty part has only the line end that belongs to the next delimiter.
    if (start !== null) parts.push(text.slice(start, Math.max(start, match.index)));
    if (match[1]) return parts;
    start = match.index + match[0].length + 2;
  }
  if (start !== null) parts.push(text.slice(start));
  return parts;
}

/** The parts of a multipart entity; none when it names no boundary. */
export function partsOf(entity: string): string[] {
  const boundary = topContentType(entity).params.get("boundary");
  return boundary ? splitMultipart(splitHeadersAndBody(entity).body, boundary) : [];
}

export function decodeEntityBody(entity: string): Buffer {
  const { body } = splitHeadersAndBody(entity);
  switch (headerValue(entity, "Content-Transfer-Encoding")?.toLowerCase()) {
    case "base64":
      return Buffer.from(body.replace(/[^A-Za-z0-9+/=]/g, ""), "base64");
    case "quoted-printable":
      return decodeQuotedPrintable(body);
    default:
      return textToBytes(body);
  }
}

function decodeQuotedPrintable(text: string): Buffer {
  return textToBytes(
    text
      .replace(/=\r\n/g, "")
      .replace(/=([0-9A-Fa-f]{2})/g, (_, hex: string) => String.fromCharCode(Number.parseInt(hex, 16))),
  );
}

/**
 * Puts an unwrapped entity back under the message's headers. An entity only describes its own content: anyone can wrap
 * encrypted text in a field such as `References`, which an answer would repeat unencrypted.
 */
export function joinMessage(outerHeaders: string, entity: string): Buffer {
  // Text that was encrypted without a header may still contain an empty line.
  const { headerLines, body } = isWellNamed(entity)
    ? splitHeadersAndBody(entity)
    : { headerLines: [], body: toCrlf(entity).replace(/^\r\n/, "") };
  const contentLines = headerLines.filter((line) => isEntityHeader(line) && !isHeader(line, "MIME-Version"));
  return textToBytes(`${outerHeaders}MIME-Version: 1.0\r\n${joinLines(contentLines)}\r\n${body}`);
}

/** Reads the address in the From header, in lower case. */
export function fromAddress(outerHeaders: string): string | null {
  const from = headerValue(outerHeaders, "From");
  if (from === null) return null;
  return (/<([^<>]*)>/.exec(from)?.[1] ?? from).trim().toLowerCase();
}
