import { str } from "./rows";
import type { Store } from "./store";

/** Nearly every mail has a word that begins with any one or two letters. */
const MATCHES_MOST_MAIL = /^[a-z0-9]{1,2}$/i;
const ROWS_PER_MATCH = 10;

/**
 * Finds mail by the first letter or two of its words without the index, which would collect nearly all mail
 * to give the newest hundred. Takes row numbers from the newest mail on. Null when the index must answer.
 */
export function recentMatches(
  store: Store,
  words: string[],
  newest: (count: number) => number[],
  limit: number,
): number[] | null {
  if (!words.every((word) => MATCHES_MOST_MAIL.test(word))) return null;
  // A word begins where the index begins one: after anything but letters, digits and accents.
  const beginnings = words.map((word) => new RegExp(`(?<![\\p{L}\\p{N}\\p{M}\\p{Co}])${word}`, "iu"));
  const read = store.stmt("SELECT subject, sender, recipients, body FROM messages_fts WHERE rowid = ?");
  const found: number[] = [];
  for (const rowid of newest(limit * ROWS_PER_MATCH)) {
    const row = read.get(rowid);
    const text = row ? [row.subject, row.sender, row.recipients, row.body].map(str).join("\n") : "";
    if (beginnings.every((beginning) => beginning.test(text) || beginning.test(withoutAccents(text)))) {
      if (found.push(rowid) === limit) return found;
    }
  }
  return null;
}

const withoutAccents = (text: string) => text.normalize("NFD").replace(/\p{M}/gu, "");
