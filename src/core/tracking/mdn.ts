import type { ParsedMessage } from "../mime/parse";

/** The parts of a parsed message that a receipt is read from. */
interface ReceiptSource extends Pick<ParsedMessage, "isMdn" | "text" | "from" | "date"> {
  attachments: readonly { mimeType: string; content: Uint8Array }[];
}

export interface MdnReport {
  /** Without angle brackets. */
  originalMessageId: string | null;
  disposition: string;
  /** False if the message was deleted without being read. */
  displayed: boolean;
  reportingUa: string | null;
  from: string | null;
  at: string;
}

/** Reads the receipt that a mail program sends when its user has read, or thrown away, a message. */
export function parseMdn(message: ReceiptSource): MdnReport | null {
  if (!message.isMdn) return null;
  const part = message.attachments.find(
    ({ mimeType }) => mimeType.toLowerCase() === "message/disposition-notification",
  );
  const fields = reportFields(part ? new TextDecoder().decode(part.content) : (message.text ?? ""));
  const original = fields.get("original-message-id");
  const disposition = fields.get("disposition");
  if (original === undefined && disposition === undefined) return null;
  return {
    originalMessageId: original?.replace(/[<>]/g, "").trim() ?? null,
    disposition: disposition ?? "",
    displayed: /\bdisplayed\b/i.test(disposition ?? ""),
    reportingUa: fields.get("reporting-ua") ?? null,
    from: message.from?.email ?? null,
    at: message.date,
  };
}

function reportFields(text: string): Map<string, string> {
  const fields = new Map<string, string>();
  let last = "";
  for (const line of text.split(/\r?\n/)) {
    const field = /^([A-Za-z-]+):(.*)$/.exec(line);
    if (/^[ \t]/.test(line) && last) fields.set(last, `${fields.get(last)} ${line.trim()}`);
    else if (field) fields.set((last = field[1]!.toLowerCase()), field[2]!.trim());
  }
  return fields;
}
