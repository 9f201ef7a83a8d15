import type { MessageBody } from "../../common/records/messages";
import type { SecurityOutcome } from "../../common/records/security";

/**
 * The part of a body that may go into a new letter. Anyone can put a captured OpenPGP block far below a harmless
 * question and read its text in the reply, so a decrypted block is only quoted when it is the whole message. Otherwise
 * `placeholder` takes its place.
 */
export function quotableBody(body: MessageBody, placeholder: string): MessageBody {
  const { inline, decrypted, surroundings } = body.security ?? {};
  if (!inline || !decrypted || surroundings === null) return body;
  const lines = [surroundings?.before.trim(), placeholder, surroundings?.after.trim()];
  return { ...body, html: null, text: lines.filter(Boolean).join("\n\n").replaceAll("\r\n", "\n") };
}

/** Earlier versions didn't store what surrounds a decrypted block, so nothing of such a message can be quoted. */
export const needsReread = (security: SecurityOutcome | null | undefined): boolean =>
  Boolean(security?.inline && security.decrypted && security.surroundings === undefined);
