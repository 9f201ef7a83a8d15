import { CodedError } from "./codedError";
import { errorFields, errorText, errorTextWithReply, firstLine } from "./errors";
import type { AccountErrorCode } from "./records/sync";

/** The tag keeps the code where an error is stored as text, such as in an account's last state. */
export const accountError = (code: AccountErrorCode, text: string): CodedError =>
  new CodedError(code, `[nuvelo:${code}] ${text}`);
/** Errors that the legacy product stored are tagged "zm47". */
const TAG_RE = /\[(?:nuvelo|zm47):([a-z-]+)\]/;

const REFUSED_SIGN_IN =
  /AUTHENTICATIONFAILED|authentication failed|invalid credentials|username and password not accepted|LOGIN failed|\b535\b|Application-specific password required|web login required|Invalid login/i;

/** What an error's code or text contains. The first match decides. */
const SIGNS: readonly [code: AccountErrorCode, sign: RegExp][] = [
  ["duplicate", /already added/i],
  ["oauth-unavailable", /sign-in needs an OAuth client id|not configured on this build/i],
  ["oauth-cancelled", /Sign-in timed out|access_denied|Invalid OAuth response|cancel/i],
  ["host", /ENOTFOUND|EAI_NONAME/],
  ["offline", /EAI_AGAIN|ENETUNREACH|ENETDOWN|EHOSTUNREACH/],
  ["refused", /ECONNREFUSED/],
  [
    "timeout",
    /timed? ?out|ECONNRESET|EPIPE|socket hang up|Connection (closed unexpectedly|not available)|disconnected before secure TLS/i,
  ],
  [
    "tls",
    /TLS|ERR_SSL|SSL routines|certificate|_CERT|CERT_|self[-_ ]signed|UNABLE_TO_VERIFY|wrong version number|handshake/i,
  ],
];

export function classifyAccountError(error: unknown): AccountErrorCode {
  const text = errorText(error);
  const tagged = TAG_RE.exec(text)?.[1];
  if (tagged) return tagged;
  // The company doesn't let other programs send mail, as is usual with Microsoft. A new sign-in wouldn't help.
  if (/SmtpClientAuthentication is disabled/i.test(errorTextWithReply(error))) return "unknown";
  const { authenticationFailed, code, responseCode = 0 } = errorFields(error);
  const isSignInRefused = authenticationFailed || code === "EAUTH" || [534, 535].includes(responseCode);
  if (isSignInRefused || REFUSED_SIGN_IN.test(errorTextWithReply(error))) return "auth";
  return SIGNS.find(([, sign]) => sign.test(`${code} ${text}`))?.[0] ?? "unknown";
}

/** One line for the user, without the tag and the TLS library's prefixes. */
export function errorDetail(error: unknown): string {
  return firstLine(errorText(error).replace(TAG_RE, "").trim())
    .replace(/^\d+:error:[\da-f]+:/i, "")
    .replace(/:\.\.[/\\].*$/, "");
}
