import { normalizeEmail } from "../../common/addresses";
import type { EmailAddress } from "../../common/records/messages";
import { Preload } from "../store/preload";
import { parse, type Row, str } from "../store/rows";
import type { Prepare } from "../store/statements";

/** Kept small: sent mail is scattered among a lot of other mail that must be skipped. */
const WARM_UP_ROWS = 100;

const SENT_MAIL = `SELECT rowid AS id, to_json, cc_json FROM messages NOT INDEXED
  WHERE rowid > ? AND folder_id IN (SELECT id FROM folders WHERE role = 'sent') ORDER BY rowid LIMIT ?`;

const PEOPLE = `SELECT id, email FROM people
  WHERE id > ? AND (sent_weight > 0 OR replied = 1) ORDER BY id LIMIT ?`;

/** The people the user writes to: loaded once from sent mail, then kept up to date by the store. */
export class Correspondents {
  private readonly emails = new Set<string>();
  private readonly sentMail: Preload;
  private readonly people: Preload;

  constructor(stmt: Prepare) {
    this.sentMail = new Preload(
      (after, limit) => stmt(SENT_MAIL).all(after, limit),
      (row) => this.addRecipients(row),
    );
    this.people = new Preload(
      (after, limit) => stmt(PEOPLE).all(after, limit),
      (row) => this.emails.add(str(row.email)),
    );
  }

  has(email: string): boolean {
    return this.loadAll().has(email);
  }

  /** Returns the addresses that are new. */
  add(addresses: readonly EmailAddress[]): string[] {
    const known = this.loadAll();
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
    await this.sentMail.readInSteps(WARM_UP_ROWS);
    await this.people.readInSteps(WARM_UP_ROWS);
  }

  private loadAll(): Set<string> {
    this.sentMail.readRest();
    this.people.readRest();
    return this.emails;
  }

  private addRecipients({ to_json, cc_json }: Row): void {
    const recipients = [to_json, cc_json].flatMap((column) => parse<EmailAddress[]>(column, []));
    for (const address of recipients) {
      if (address?.email) this.emails.add(address.email.toLowerCase());
    }
  }
}
