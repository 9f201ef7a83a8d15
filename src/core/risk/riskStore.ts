import type { FolderRole } from "../../common/records/accounts";
import type { HeaderMap } from "../../common/records/categories";
import type { AuthResults, EmailAddress, MessageEnvelope } from "../../common/records/messages";
import type { RiskAssessment, RiskLevel, RiskReason } from "../../common/records/risk";
import { ownAddresses } from "../contacts/ownAddresses";
import { KNOWN, takeChangedPeople } from "../contacts/peopleChanges";
import { json, nullableStr, num, parse, type Row, str } from "../store/rows";
import type { Prepare } from "../store/statements";
import type { Store } from "../store/store";
import { nextTurn } from "../turns";
import { assessRisk, type RiskContext } from "./assessRisk";
import { KnownPeople } from "./knownPeople";

const CONTEXT_MS = 5000;
const WARM_UP_ROWS = 500;
const BACKFILL_ROWS = 300;
const BACKFILL_MS = 25;
const LEVELS: readonly RiskLevel[] = ["none", "caution", "danger"];
const HARMLESS: RiskAssessment = { level: "none", reasons: [] };

const ROWS = `SELECT m.id, m.from_json, m.reply_to_json, m.subject, m.snippet, f.role,
                     b.text, b.html, b.headers_json, b.auth_json
                FROM messages m JOIN folders f ON f.id = m.folder_id
                LEFT JOIN message_bodies b ON b.message_id = m.id`;

/** The stored verdict of a message; null while it has none. */
export function riskFromRow(level: string, reasons: string): RiskAssessment | null {
  const known = LEVELS.find((one) => one === level);
  return known ? { level: known, reasons: parse<RiskReason[]>(reasons, []) } : null;
}

const ownFolder = (role: FolderRole | undefined) => role === "sent" || role === "drafts";

function nonEmpty(headers: HeaderMap | null | undefined): HeaderMap | null {
  return headers && Object.keys(headers).length > 0 ? headers : null;
}

/** Assesses messages as more of their content arrives, and stores the verdicts. */
export class RiskStore {
  private readonly stmt: Prepare;
  private readonly people = new KnownPeople();
  private readUpTo = 0;
  private isComplete = false;
  private caughtUpAt = Number.NEGATIVE_INFINITY;
  private backfilled = false;

  constructor(private readonly store: Store) {
    this.stmt = store.stmt;
  }

  /** Loads the people the user knows in small steps, so that the first assessment doesn't have to wait for it. */
  async warmUp(): Promise<void> {
    while (!this.isComplete) {
      this.readPeople(WARM_UP_ROWS);
      await nextTurn();
    }
  }

  /** Addresses the user has written to, answered or keeps in an address book. */
  knownSenders(): string[] {
    this.catchUp();
    return [...this.people.knownEmails];
  }

  /** The people the user knows, as of at most five seconds ago. */
  context(): RiskContext {
    const now = Date.now();
    if (now - this.caughtUpAt >= CONTEXT_MS) {
      this.catchUp();
      this.readOwn();
      this.caughtUpAt = now;
    }
    return this.people;
  }

  private catchUp(): void {
    if (!this.isComplete) this.readPeople(-1);
    for (const email of takeChangedPeople(this.store)) {
      const row = this.stmt(`SELECT name, book_name FROM people WHERE email = ? AND ${KNOWN}`).get(email);
      if (row) this.people.add(email, [str(row.book_name), str(row.name)]);
      else this.people.remove(email);
    }
  }

  private readPeople(limit: number): void {
    const rows = this.stmt(
      `SELECT id, email, name, book_name FROM people WHERE id > ? AND ${KNOWN} ORDER BY id LIMIT ?`,
    ).all(this.readUpTo, limit);
    for (const row of rows) {
      this.readUpTo = num(row.id);
      this.people.add(str(row.email), [str(row.book_name), str(row.name)]);
    }
    this.isComplete = rows.length !== limit;
  }

  private readOwn(): void {
    this.people.setOwn(ownAddresses(this.stmt));
  }

  keep(messageId: string, { level, reasons }: RiskAssessment): void {
    this.stmt("UPDATE messages SET risk_level = ?, risk_json = ? WHERE id = ?").run(
      level,
      json(reasons),
      messageId,
    );
  }

  /** The first verdict on a new message, from its envelope alone. The caller stores it. */
  assessEnvelope(
    message: MessageEnvelope,
    role: FolderRole | undefined,
    context?: RiskContext,
  ): RiskAssessment {
    if (ownFolder(role)) return HARMLESS;
    return assessRisk(
      {
        from: message.from,
        replyTo: message.replyTo,
        subject: message.subject,
        text: message.snippet,
        headers: message.categoryHints?.headers,
        attachments: (message.categoryHints?.attachmentNames ?? []).map((filename) => ({ filename })),
        folderRole: role,
      },
      context ?? this.context(),
    );
  }

  /** Assesses a stored message with all that is known of it, and keeps the verdict. */
  assess(messageId: string, headers?: HeaderMap | null): RiskAssessment | null {
    const row = this.stmt(`${ROWS} WHERE m.id = ?`).get(messageId);
    if (!row) return null;
    const assessment = this.assessRow(row, headers);
    this.keep(messageId, assessment);
    return assessment;
  }

  assessRow(row: Row, headers?: HeaderMap | null): RiskAssessment {
    const folderRole = row.role as FolderRole;
    if (ownFolder(folderRole)) return HARMLESS;
    const attachments = this.stmt(
      "SELECT filename, mime_type FROM attachments WHERE message_id = ? AND is_inline = 0",
    ).all(row.id);
    return assessRisk(
      {
        from: parse<EmailAddress | null>(row.from_json, null),
        replyTo: parse<EmailAddress[]>(row.reply_to_json, []),
        subject: str(row.subject),
        text: str(row.text) || str(row.snippet),
        html: nullableStr(row.html),
        headers: nonEmpty(parse<HeaderMap | null>(row.headers_json, null)) ?? headers,
        auth: parse<AuthResults | null>(row.auth_json, null),
        attachments: attachments.map((file) => ({
          filename: str(file.filename),
          mimeType: str(file.mime_type),
        })),
        folderRole,
      },
      this.context(),
    );
  }

  /**
   * Assesses some of the messages that never were, newest first; returns how many. It stops early when
   * long bodies take too long, so that it never blocks the window.
   */
  backfill(limit = BACKFILL_ROWS): number {
    if (this.backfilled) return 0;
    const rows = this.stmt(
      "SELECT id FROM messages WHERE risk_level = '' AND deleted = 0 ORDER BY sort_date DESC LIMIT ?",
    ).all(limit);
    this.backfilled = rows.length === 0;
    const end = performance.now() + BACKFILL_MS;
    let assessed = 0;
    this.store.transaction(() => {
      for (const row of rows) {
        if (assessed > 0 && performance.now() > end) break;
        this.assess(str(row.id));
        assessed++;
      }
    });
    return assessed;
  }
}
