import type { UpdateStatus } from "./records/updates";

/** The note that comes with an important update, in the user's language. */
export function importantNote(important: UpdateStatus["important"], locale: string): string | null {
  const { note = null, noteTh = null } = important ?? {};
  return locale === "th" ? (noteTh ?? note) : note;
}
