const EMAIL_MAX = 254;
const NAME_MAX = 200;

/** The bare lower-case address in whatever a header, a card or a cell holds, or null. */
export function normalizeEmail(raw: string | null | undefined): string | null {
  let text = (raw ?? "").trim();
  text = /<([^<>]+)>/.exec(text)?.[1]?.trim() ?? text;
  text = text.replace(/^mailto:/i, "").toLowerCase();
  if (text.length > EMAIL_MAX || /\s/.test(text)) return null;
  const at = text.lastIndexOf("@");
  return at > 0 && text.includes(".", at + 1) ? text : null;
}

/** Normalised addresses in their order, without repeats or unusable ones. */
export function uniqueEmails(list: readonly string[]): string[] {
  return [...new Set(list.map(normalizeEmail))].filter((email) => email !== null);
}

/** A display name tidied; a name that only repeats the address is none. */
export function cleanName(name: string | null | undefined, email?: string): string {
  const text = (name ?? "").replace(/\s+/g, " ").trim().replace(/^["']/, "").replace(/["']$/, "").trim();
  return text.toLowerCase() === email?.toLowerCase() ? "" : text.slice(0, NAME_MAX);
}
