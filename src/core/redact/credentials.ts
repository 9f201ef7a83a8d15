const TAG = String.raw`[A-Za-z0-9.*+]{1,12}\s+`;
const TWO_ARGUMENTS = String.raw`\s+\S+\s+\S+`;

/** Lines of a protocol that carry a sign-in or a message: nothing after their prefix is kept. */
const AUTH_LINE = [
  /\b(?:proxy-)?authorization\s*[:=]/i,
  /\b(?:set-)?cookie\s*[:=]/i,
  /\bx-(?:api-key|auth-token|access-token|csrf-token|voter-id)\s*[:=]/i,
  new RegExp(String.raw`(?:^|[\s>"'\]])(?:${TAG})?LOGIN${TWO_ARGUMENTS}`),
  new RegExp(String.raw`(?:^|[\s>"'\]:])${TAG}login${TWO_ARGUMENTS}`, "i"),
  /(?:^|(?:\]|C:|S:|>)\s*)[A-Za-z0-9+/]{4,}={1,2}\s*$/,
  /\bAUTHENTICATE\s+\S/i,
  /\bAUTH\s+(?:PLAIN|LOGIN|XOAUTH2|OAUTHBEARER|CRAM-MD5|DIGEST-MD5|NTLM|GSSAPI|SCRAM-\S+)/i,
  /(?:^|\]|: |\s)334[ -][A-Za-z0-9+/=]{4,}\s*$/,
  /\bBODY(?:\.PEEK)?\[[^\]]*\]\s*\{\d+\}/i,
  /\bENVELOPE\s*\(/i,
];

const PREFIX = /^\s*(?:\d{4}-\d{2}-\d{2}T[\d:.]+Z?\s+)?(?:[A-Z]{3,5}\s+)?(?:\[[^\]\r\n]{1,40}\]\s*)?/;

/** The line's prefix and a placeholder for the rest; null if the line carries neither a sign-in nor a message. */
export function redactCredentialsLine(line: string): string | null {
  if (!AUTH_LINE.some((rule) => rule.test(line))) return null;
  return `${PREFIX.exec(line)?.[0] ?? ""}<credentials line removed>`;
}
