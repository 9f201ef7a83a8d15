import { normalizeEmail } from "../../common/addresses";
import type { EmailAddress } from "../../common/records/messages";
import { Preload } from "../store/preload";
import { nullableStr, parse, type Row, str } from "../store/rows";
import type { Prepare } from "../store/statements";

/** Kept small: sent mail is scattered among a lot of other mail that must be skipped. */
const WARM_UP_ROWS = 100;

/** Later than any other: a server only says that the user has answered this person. */
const UNKNOWN_DATE = "9999";

const SENT_MAIL = `SELECT rowid AS id, to_json, cc_json, date FROM messages NOT INDEXED
  WHERE rowid > ? AND folder_id IN (SELECT id FROM folders WHERE role = 'sent') ORDER BY rowid LIMIT ?`;

const PEOPLE = `SELECT id, email, CASE WHEN sent_weight > 0 THEN last_sent_at END AS date FROM people
  WHERE id > ? AND (sent_weight > 0 OR replied = 1) ORDER BY id LIMIT ?`;

/** The people the user writes to: loaded once from sent mail, then kept up to date by the store. */
export class Correspondents {
  /** When the user first wrote to each address. */
  private readonly firstLetters = new Map<string, string>();
  private readonly sentMail: Preload;
  private readonly people: Preload;

  constructor(stmt: Prepare) {
    this.sentMail = new Preload(
      (after, limit) => stmt(SENT_MAIL).all(after, limit),
      (row) => this.addRecipients(row),
    );
    this.people = new Preload(
      (after, limit) => stmt(PEOPLE).all(after, limit),
      (row) => this.note(str(row.email), nullableStr(row.date) ?? UNKNOWN_DATE),
    );
  }

  /** Whether the user writes to the address, and had done so by the given time. */
  has(email: string, by = UNKNOWN_DATE): boolean {
    const first = this.loadAll().get(email);
    return first !== undefined && first <= by;
  }

  /** Returns the addresses that are new. */
  add(addresses: readonly EmailAddress[], date: string): string[] {
    const known = this.loadAll();
    const added: string[] = [];
    for (const address of addresses) {
      const email = normalizeEmail(address.email);
      if (!email) continue;
      if (!known.has(email)) added.push(email);
      this.note(email, date);
    }
    return added;
  }

  /** Loads in small steps, so that the first new mail doesn't have to wait for it. */
  async warmUp(): Promise<void> {
    await this.sentMail.readInSteps(WARM_UP_ROWS);
    await this.people.readInSteps(WARM_UP_ROWS);
  }

  private loadAll(): ReadonlyMap<string, string> {
    this.sentMail.readRest();
    this.people.readRest();
    return this.firstLetters;
  }

  private note(email: string, date: string): void {
    const known = this.firstLetters.get(email);
    if (known === undefined || date < known) this.firstLetters.set(email, date);
  }

  private addRecipients({ to_json, cc_json, date }: Row): void {
    const recipients = [to_json, cc_json].flatMap((column) => parse<EmailAddress[]>(column, []));
    for (const address of recipients) {
      if (address?.email) this.note(address.email.toLowerCase(), str(date));
    }
  }
}
