/** Estimates how large a message becomes once it is encoded for sending. */

export const MB = 1_048_576;
/** Assumed when neither the server nor a preset gives a limit. */
export const DEFAULT_LIMIT_BYTES = 25 * MB;
const HEADER_BYTES = 2048;
const PART_HEADER_BYTES = 320;
const QP_FACTOR = 1.06;

const DATA_URL_START = /data:image\/[a-z0-9.+-]+;base64,/gi;
const NOT_BASE64 = /[^a-z0-9+/=\s]/gi;

/** The size of `bytes` in base64, including line breaks. */
export function base64Size(bytes: number): number {
  if (!Number.isFinite(bytes) || bytes <= 0) return 0;
  const chars = 4 * Math.ceil(bytes / 3);
  return chars + 2 * Math.ceil(chars / 76);
}

/** The encoded size of both forms of a message's text, and of the pictures embedded in the HTML. */
export function bodySize(html: string, text: string): number {
  let inlineChars = 0;
  let inlineBytes = 0;
  for (const match of html.matchAll(DATA_URL_START)) {
    const start = match.index + match[0].length;
    NOT_BASE64.lastIndex = start;
    const end = NOT_BASE64.exec(html)?.index ?? html.length;
    const data = html.slice(start, end).replace(/\s+/g, "");
    inlineChars += end - match.index;
    inlineBytes += base64Size(Math.floor((data.length * 3) / 4)) + PART_HEADER_BYTES;
  }
  const htmlChars = Math.max(0, html.length - inlineChars);
  return (
    Math.ceil(htmlChars * QP_FACTOR) +
    Math.ceil(text.length * QP_FACTOR) +
    inlineBytes +
    2 * PART_HEADER_BYTES
  );
}

/** The encoded size of an attachment, from that of its file. */
export function attachmentSize(fileBytes: number): number {
  return base64Size(fileBytes) + PART_HEADER_BYTES;
}

interface MessageParts {
  html: string;
  text: string;
  /** Raw sizes; an unknown size counts as zero. */
  attachments: readonly (number | null | undefined)[];
}

interface MessageSizeEstimate {
  total: number;
  attachments: number[];
  body: number;
}

export function estimateMessageSize(input: MessageParts): MessageSizeEstimate {
  const body = HEADER_BYTES + bodySize(input.html, input.text);
  const attachments = input.attachments.map((fileBytes) =>
    typeof fileBytes === "number" ? attachmentSize(fileBytes) : 0,
  );
  return { total: attachments.reduce((sum, size) => sum + size, body), attachments, body };
}

/** The number of bytes that base64 text decodes to. */
export function rawFromBase64(text: string): number {
  const data = text.replace(/\s+/g, "");
  const padding = data.endsWith("==") ? 2 : data.endsWith("=") ? 1 : 0;
  return Math.max(0, Math.floor((data.length * 3) / 4) - padding);
}

export function formatSize(bytes: number): string {
  if (bytes < 1024) return `${Math.max(0, Math.round(bytes))} B`;
  if (bytes < MB) return `${Math.round(bytes / 1024)} KB`;
  const megabytes = bytes / MB;
  return `${megabytes >= 100 ? Math.round(megabytes) : Math.round(megabytes * 10) / 10} MB`;
}
