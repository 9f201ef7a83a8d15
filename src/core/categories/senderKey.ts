import { normalizeEmail } from "../../common/addresses";
import { ROWIDS_BY_SENDER_WORDS, SENDER_EMAIL, toFtsPhrase } from "../store/senderSql";

const DOMAIN_KEY = /^@[a-z0-9-]+(?:\.[a-z0-9-]+)+$/;

/** The form in which a sender is stored: an address, or "@" and a domain without its subdomains. */
export function senderKey(text: string): string | null {
  const key = text.trim().toLowerCase();
  if (key.startsWith("@")) return DOMAIN_KEY.test(key) ? key : null;
  return normalizeEmail(key);
}

/** The SQL condition that a message comes from a sender; it takes `senderParams(key)`. */
export function senderCondition(key: string): string {
  // The full-text index finds the words of the address quickly; the second condition compares the whole of it.
  const match = key.startsWith("@") ? "LIKE ? ESCAPE '\\'" : "= ?";
  return `messages.rowid IN (${ROWIDS_BY_SENDER_WORDS}) AND ${SENDER_EMAIL} ${match}`;
}

export function senderParams(key: string): [words: string, address: string] {
  return [toFtsPhrase(key), key.startsWith("@") ? `%${key.replace(/[\\%_]/g, "\\$&")}` : key];
}
