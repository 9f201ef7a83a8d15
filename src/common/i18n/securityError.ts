import type { MessageKey } from "./english";

/** Secure mail and the app lock fail with a code and perhaps a detail; every other message speaks for itself. */
export function securityErrorText(textOf: (key: MessageKey) => string, message: string): string {
  const [, code, detail] = /^([^:]*):?(.*)$/s.exec(message)!;
  const key = `security.err.${code}` as MessageKey;
  const text = textOf(key);
  if (text === key) return message;
  return detail ? `${text} (${detail})` : text;
}
