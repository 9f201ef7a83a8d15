import { classifyAccountError } from "../../common/accountErrors";
import { type ErrorFields, errorFields, errorText, errorTextWithReply } from "../../common/errors";
import type { AccountErrorCode } from "../../common/records/sync";

const MAILBOX_FULL = /\b5\.2\.2\b|mailbox (is )?full|over quota|quota exceeded|insufficient storage/i;
const SIZE_TEXT = new RegExp(
  [
    String.raw`\b5\.3\.4\b|\b5\.2\.3\b`,
    "message (size )?(exceeds|exceeded|is too big|is too large)",
    "exceeded.{0,30}message size",
    "message too (big|large)",
    "size limit",
    "larger than allowed",
    "exceeds? (the )?(fixed )?(maximum )?(message )?size",
    "ErrorMessageSizeExceeded|Request Entity Too Large|payload too large",
  ].join("|"),
  "i",
);
const LIMIT = /(?:allowed|limit(?: of| is)?|max(?:imum)?(?: size)?(?: of| is)?)\s*:?\s*(\d{6,})/i;
const SIGN_IN_REPLIES = [530, 534, 535, 538];

/** Classifies a failed send: "too-big" and "rejected" are final, and anything else is worth retrying. */
export function classifySendError(error: unknown): AccountErrorCode {
  const fields = errorFields(error);
  const allText = errorTextWithReply(error);
  // A reply code for a temporary failure takes precedence over the text of the reply.
  const { responseCode = 0 } = fields;
  if (responseCode >= 420 && responseCode < 500) return classifyAccountError(error);
  // This program's own errors carry their code in a tag. Earlier versions began it with "zm47".
  if (/\[(nuvelo|zm47):too-big\]/.test(allText) || isSizeRejection(fields, allText)) return "too-big";
  return isPermanentRefusal(fields, allText) ? "rejected" : classifyAccountError(error);
}

function isSizeRejection({ responseCode }: Pick<ErrorFields, "responseCode">, allText: string): boolean {
  if (MAILBOX_FULL.test(allText)) return false;
  return SIZE_TEXT.test(allText) || responseCode === 552 || responseCode === 413 || /^552[ -]/m.test(allText);
}

function isPermanentRefusal({ responseCode, code, response }: ErrorFields, allText: string): boolean {
  if (code === "EAUTH" || (responseCode && SIGN_IN_REPLIES.includes(responseCode))) return false;
  if (responseCode && responseCode >= 550 && responseCode <= 559) return true;
  // An empty response means that the address was rejected as invalid before any server was asked.
  return code === "EENVELOPE" && (response === "" || /(^|\s)5\d\d[ -]/m.test(allText));
}

/** For a message refused for its size: the limit, if the server's reply has it. */
export function sizeRejection(error: unknown): { limitBytes: number | null } | null {
  if (classifySendError(error) !== "too-big") return null;
  const named = LIMIT.exec(`${errorText(error)} ${errorFields(error).response}`)?.[1];
  return { limitBytes: Number(named) || null };
}

/**
 * Whether a reply refuses the sender's address. Most servers don't do so until the first recipient is given,
 * so it looks as if they refused the recipient.
 */
export const isSenderRefused = (reply: string): boolean =>
  /\b(sender|from) address\b|\bas this sender\b|\bmail from must\b/i.test(reply);
