import { isUtf8 } from "node:buffer";
import { bodyText } from "../../common/html/htmlToText";
import type { MessageBody } from "../../common/records/messages";
import type { SecurityOutcome } from "../../common/records/security";
import { bytesToText, headerValue } from "./entity";

/**
 * S/MIME encryption alone doesn't protect a letter from changes. Whoever has captured one can build a letter of their own
 * around its text without any key, and have that text sent to them: by a link, a picture, an invitation or an answer. So
 * the text of a letter that may have been changed is for the user's eyes only.
 */

/** Any other type would make a file of the letter, which could be forwarded unread. */
const USUAL_TYPE = /^(?:text|multipart|message|application|image|audio|video)\//i;

/**
 * Whether decrypted bytes show traces of a change; `message` is what they make. Each piece that somebody inserts or moves
 * leaves a block of 16 random bytes, which pass for text once in 200,000 times (with triple DES, 8 bytes and once in 500
 * times). Only the first block can be chosen without a trace. That isn't enough for the type of the content and a link.
 */
export const hasTracesOfChange = (decrypted: Uint8Array, message: Uint8Array): boolean =>
  !isUtf8(decrypted) ||
  /[^\t\n\f\r\x1b -~\x80-\xff]/.test(bytesToText(decrypted)) ||
  !USUAL_TYPE.test(headerValue(message, "Content-Type") ?? "");

/** Whether a signature covers the text, whoever made it: nobody can sign what they can't read. */
export const isSigned = ({ kind, signature, signer, reason }: SecurityOutcome): boolean =>
  signature === "valid" ||
  reason === "from-mismatch" ||
  (kind === "smime" && signer !== null && reason !== "signature-mismatch");

/** Earlier versions didn't look for traces of a change. */
export const isUnexamined = (security: SecurityOutcome | null): boolean =>
  security?.kind === "smime" &&
  security.decrypted &&
  security.mayBeAltered === undefined &&
  !isSigned(security);

/** Whether the text may have been changed, so that only the reader gets it. */
export const isOnlyForReader = (security: SecurityOutcome | null): boolean =>
  security?.mayBeAltered || isUnexamined(security);

/** Moves the text of a body that may have been changed to where only the reader looks for it. */
export function withoutAlteredText(body: MessageBody): MessageBody {
  const { security } = body;
  if (!security || !isOnlyForReader(security)) return body;
  // Earlier versions also stored header fields from inside the encryption.
  const headers = security.mayBeAltered ? body.headers : {};
  return { ...body, text: null, html: null, headers, security: { ...security, readerText: bodyText(body) } };
}
