import { normalizeEmail } from "../../common/addresses";
import type { EmailAddress } from "../../common/records/messages";
import { num, parse, str } from "../store/rows";
import type { Prepare } from "../store/statements";
import { nextTurn } from "../turns";

/** Kept small: sent mail is scattered among a lot of other mail that must be skipped. */
const WARM_UP_ROWS = 100;

/** The people the user writes to: loaded once from sent mail, then kept up to date by the store. */
export class Correspondents {
  private readonly emails = new Set<string>();
  private mailReadUpTo = 0;
  private isMailRead = false;
  private peopleReadUpTo = 0;
  private isComplete = false;

  constructor(private readonly stmt: Prepare) {}

  has(email: string): boolean {
    return this.all().has(email);
  }

  /** Returns the addresses that are new. */
  add(addresses: readonly EmailAddress[]): string[] {
    const known = this.all();
    const added: string[] = [];
    for (const address of addresses) {
      const email = normalizeEmail(address.email);
      if (!email || known.has(email)) continue;
      known.add(email);
      added.push(email);
    }
    return added;
  }

  /** Loads in small steps, so that the first new mail doesn't have to wait for it. */
  async warmUp(): Promise<void> {
    while (!this.isComplete) {
      this.read(WARM_UP_ROWS);
      await nextTurn();
    }
  }

  private all(): Set<string> {
    while (!this.isComplete) this.read(-1);
    return this.emails;
  }

  private read(limit: number): void {
    if (this.isMailRead) this.readPeople(limit);
    else this.readSentMail(limit);
  }

  private readSentMail(limit: number): void {
    const rows = this.stmt(
      `SELECT rowid, to_json, cc_json FROM messages NOT INDEXED
        WHERE rowid > ? AND folder_id IN (SELECT id FROM folders WHERE role = 'sent') ORDER BY rowid LIMIT ?`,
    ).all(this.mailReadUpTo, limit);
    for (const row of rows) {
      this.mailReadUpTo = num(row.rowid);
      const recipients = [row.to_json, row.cc_json].flatMap((column) => parse<EmailAddress[]>(column, []));
      for (const address of recipients) {
        if (address?.email) this.emails.add(address.email.toLowerCase());
      }
    }
    this.isMailRead = rows.length !== limit;
  }

  private readPeople(limit: number): void {
    const rows = this.stmt(
      "SELECT id, email FROM people WHERE id > ? AND (sent_weight > 0 OR replied = 1) ORDER BY id LIMIT ?",
    ).all(this.peopleReadUpTo, limit);
    for (const row of rows) {
      this.peopleReadUpTo = num(row.id);
      this.emails.add(str(row.email));
    }
    this.isComplete = rows.length !== limit;
  }
}
