import type { Locale } from "./catalogue";
import type { MessageKey } from "./english";
import { translate } from "./translate";

/** Secure mail and the app lock fail with a code and perhaps a detail; every other message speaks for itself. */
export function securityErrorText(locale: Locale, message: string): string {
  const [, code, detail] = /^([^:]*):?(.*)$/s.exec(message)!;
  const key = `security.err.${code}`;
  const text = translate(locale, key as MessageKey);
  if (text === key) return message;
  return detail ? `${text} (${detail})` : text;
}
