import { cleanName, normalizeEmail } from "../../common/addresses";
import type { ContactSource, ContactSuggestion } from "../../common/records/contacts";
import type { EmailAddress } from "../../common/records/messages";
import { nowIso } from "../ids";
import { nullableStr, num, type Row, str } from "../store/rows";
import type { Prepare } from "../store/statements";
import type { Store } from "../store/store";
import { prefixTerm, toIndexText } from "../store/unspacedText";
import { foldText } from "./fold";
import { isBulkAddress } from "./machineMail";
import { IS_KNOWN_PERSON, noteKnownPersonChanged } from "./peopleChanges";
import { matchScore, searchWords, usageScore } from "./suggest";

/** Which source wins when several entries name the same person. */
export const SOURCE_PRIORITY: Record<ContactSource, number> = {
  import: 0,
  carddav: 1,
  google: 2,
  microsoft: 3,
  mail: 4,
};

const CANDIDATES_MAX = 400;

interface SuggestOptions {
  limit?: number;
  exclude?: readonly string[];
  now?: number;
}

const displayName = (row: Row) => str(row.book_name) || str(row.name);

const sourcesOf = (row: Row) =>
  str(row.book_sources)
    .split(",")
    .filter((source) => source) as ContactSource[];

function toSuggestion(row: Row): ContactSuggestion {
  const sources = sourcesOf(row);
  return {
    email: str(row.email),
    name: displayName(row),
    weight: num(row.sent_weight),
    lastUsedAt: str(row.last_sent_at) || str(row.last_used_at),
    source: sources[0] ?? "mail",
    sources,
    photo: nullableStr(row.photo),
    company: str(row.company),
  };
}

/** Everyone the user has exchanged mail with, one row per address, and whether they may be suggested. */
export class PeopleIndex {
  protected readonly stmt: Prepare;

  constructor(protected readonly store: Store) {
    this.stmt = store.stmt;
  }

  ensurePerson(email: string, name: string): void {
    this.stmt(
      `INSERT INTO people (email, name, last_used_at) VALUES (?, ?, ?)
       ON CONFLICT (email) DO UPDATE SET name = excluded.name WHERE excluded.name <> ''`,
    ).run(email, name, nowIso());
  }

  /** The user wrote to this address. */
  noteSent(address: EmailAddress, weight = 1, at = nowIso()): void {
    this.note(address, (email) => {
      this.stmt(
        "UPDATE people SET sent_weight = sent_weight + ?, last_used_at = ?, last_sent_at = ? WHERE email = ?",
      ).run(weight, at, at, email);
    });
  }

  /** The address is a recipient of a message seen in a Sent folder; seeing it again changes nothing. */
  noteSentFolder(address: EmailAddress, at: string): void {
    this.note(address, (email) => {
      this.stmt(
        `UPDATE people SET sent_weight = max(sent_weight, 1), last_sent_at = max(COALESCE(last_sent_at, ''), ?)
          WHERE email = ?`,
      ).run(at, email);
    });
  }

  /**
   * The address has sent a message, which the user may have answered. Anybody can write in anybody's name, so this
   * doesn't rename people whom the user knows.
   */
  noteReceived(address: EmailAddress, { replied = false } = {}): void {
    const known = this.stmt(`SELECT 1 FROM people WHERE email = ? AND name <> '' AND ${IS_KNOWN_PERSON}`);
    const isNamed = known.get(normalizeEmail(address.email)) !== undefined;
    this.note(isNamed ? { ...address, name: "" } : address, (email) => {
      this.stmt(
        "UPDATE people SET received_count = received_count + 1, replied = max(replied, ?) WHERE email = ?",
      ).run(replied ? 1 : 0, email);
    });
  }

  private note(address: EmailAddress, updateRow: (email: string) => void): void {
    const email = normalizeEmail(address.email);
    if (!email) return;
    this.change(email, () => {
      this.ensurePerson(email, cleanName(address.name, email));
      updateRow(email);
    });
  }

  /**
   * Changes a person's row. The phishing check is told if this affects the known people: those whom the user has
   * written to, has answered or keeps in an address book.
   */
  private change(email: string, work: () => void): void {
    const before = this.namesIfKnown(email);
    work();
    this.reindex(email);
    if (this.namesIfKnown(email) !== before) noteKnownPersonChanged(this.store, email);
  }

  private namesIfKnown(email: string): unknown {
    const sql = `SELECT name || char(10) || book_name AS names FROM people WHERE email = ? AND ${IS_KNOWN_PERSON}`;
    return this.stmt(sql).get(email)?.names;
  }

  /** Decides whether an address may be suggested, and sets `indexed`: 0 not decided yet, 1 yes, 2 no. */
  reindex(email: string): void {
    const row = this.stmt(
      `SELECT id, email, name, book_name, book_sources, sent_weight, replied, indexed
         FROM people WHERE email = ?`,
    ).get(email);
    if (!row) return;
    const fromMail = (num(row.sent_weight) > 0 || num(row.replied) > 0) && !isBulkAddress(email);
    const eligible = str(row.book_sources) !== "" || fromMail;
    if (row.indexed === 1) this.stmt("DELETE FROM people_fts WHERE rowid = ?").run(row.id);
    if (eligible) {
      this.stmt("INSERT INTO people_fts (rowid, name, email) VALUES (?, ?, ?)").run(
        row.id,
        toIndexText(foldText(displayName(row))),
        foldText(email),
      );
    }
    this.stmt("UPDATE people SET indexed = ? WHERE id = ?").run(eligible ? 1 : 2, row.id);
  }

  /** Updates some people from their current address book entries. */
  refreshPeople(emails: Iterable<string>): void {
    for (const email of emails) {
      const entries = this.stmt(
        `SELECT b.name, b.photo, b.company, b.source
             FROM address_book_emails e JOIN address_book b ON b.rowid_ = e.contact_rowid
            WHERE e.email = ? ORDER BY b.rowid_`,
      )
        .all(email)
        .sort((a, b) => priorityOf(a) - priorityOf(b));
      const best = (column: string) => entries.map((row) => str(row[column])).find((value) => value) ?? "";
      this.change(email, () => {
        if (entries.length > 0) this.ensurePerson(email, "");
        this.stmt(
          "UPDATE people SET book_name = ?, book_sources = ?, photo = ?, company = ? WHERE email = ?",
        ).run(
          best("name"),
          [...new Set(entries.map((row) => row.source))].join(","),
          best("photo") || null,
          best("company"),
          email,
        );
      });
    }
  }

  /** Decides which new people may be suggested. */
  evaluatePending(): void {
    // Earlier versions never suggested people again who had sent a holiday reply or mail to a list.
    this.stmt(
      "UPDATE people SET bulk = 0, indexed = 0 WHERE bulk = 1 AND (sent_weight > 0 OR replied > 0)",
    ).run();
    const pending = this.stmt("SELECT email FROM people WHERE indexed = 0").all();
    this.store.transaction(() => {
      for (const row of pending) this.reindex(str(row.email));
    });
  }

  /** The people that match what the user has typed, best first. */
  suggest(
    prefix: string,
    { limit = 8, exclude = [], now = Date.now() }: SuggestOptions = {},
  ): ContactSuggestion[] {
    const q = foldText(prefix.trim());
    const tokens = searchWords(q);
    if (tokens.length === 0) return [];
    const excluded = new Set(exclude.map((email) => email.toLowerCase()));
    const score = (row: Row) =>
      matchScore(q, tokens, foldText(displayName(row)), str(row.email)) + usageScore(row, now);
    return this.candidates(tokens)
      .filter((row) => !excluded.has(str(row.email)))
      .map((row) => ({ row, score: score(row), email: str(row.email) }))
      .sort((a, b) => b.score - a.score || a.email.length - b.email.length || (a.email < b.email ? -1 : 1))
      .slice(0, limit)
      .flatMap(({ row }) => this.stmt("SELECT * FROM people WHERE id = ?").all(row.id))
      .map(toSuggestion);
  }

  /** Photos are read after sorting, since they are far larger than the rest of a row. */
  private candidates(tokens: readonly string[]): Row[] {
    const query = tokens.map(prefixTerm).join(" AND ");
    try {
      return this.stmt(
        `SELECT p.id, p.email, p.name, p.book_name, p.book_sources, p.sent_weight, p.replied, p.last_sent_at,
                p.photo IS NOT NULL AS has_photo
           FROM people_fts JOIN people p ON p.id = people_fts.rowid
          WHERE people_fts MATCH ?
          ORDER BY p.sent_weight + 3 * p.replied + 2 * (p.book_sources <> '') DESC,
                   p.last_sent_at DESC, length(p.email)
          LIMIT ${CANDIDATES_MAX}`,
      ).all(query);
    } catch {
      return [];
    }
  }
}

const priorityOf = (row: Row) => SOURCE_PRIORITY[row.source as ContactSource] ?? SOURCE_PRIORITY.mail;
