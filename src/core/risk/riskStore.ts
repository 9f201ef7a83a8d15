import type { FolderRole } from "../../common/records/accounts";
import type { HeaderMap } from "../../common/records/categories";
import type { AuthResults, EmailAddress, MessageEnvelope } from "../../common/records/messages";
import type { RiskAssessment, RiskLevel, RiskReason } from "../../common/records/risk";
import { readStoredHeaders } from "../categories/headers";
import { json, nullableStr, parse, type Row, str } from "../store/rows";
import type { Prepare } from "../store/statements";
import type { Store } from "../store/store";
import { assessRisk, type RiskContext } from "./assessRisk";
import { StoredPeople } from "./storedPeople";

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

const isSentOrDrafts = (role: FolderRole) => role === "sent" || role === "drafts";

/** Assesses messages as more of their content arrives, and stores the verdicts. */
export class RiskStore {
  private readonly stmt: Prepare;
  private readonly people: StoredPeople;
  private isBackfillDone = false;

  constructor(private readonly store: Store) {
    this.stmt = store.stmt;
    this.people = new StoredPeople(store);
  }

  /** Loads the people the user knows in small steps, so that the first assessment doesn't have to wait for it. */
  warmUp(): Promise<void> {
    return this.people.warmUp();
  }

  /** Addresses the user has written to, answered or keeps in an address book. */
  knownSenders(): string[] {
    return [...this.people.getCurrent().knownEmails];
  }

  /** What new mail is compared with. */
  context(): RiskContext {
    return this.people.getCached();
  }

  save(messageId: string, { level, reasons }: RiskAssessment): void {
    this.stmt("UPDATE messages SET risk_level = ?, risk_json = ? WHERE id = ?").run(
      level,
      json(reasons),
      messageId,
    );
  }

  /** Adds the reason that a message is in Spam, or removes it. Call after a move. */
  updateSpamReason(ids: readonly string[]): void {
    const rows = this.stmt(
      `SELECT m.id, m.risk_json, f.role FROM messages m JOIN folders f ON f.id = m.folder_id
        WHERE m.id IN (SELECT value FROM json_each(?)) AND m.risk_level != ''
          AND (f.role = 'spam' OR instr(m.risk_json, '"detail":"folder"'))`,
    ).all(json(ids));
    for (const row of rows) {
      const reasons = parse<RiskReason[]>(row.risk_json, []).filter(({ code }) => code !== "spam");
      if (row.role === "spam") reasons.unshift({ code: "spam", level: "danger", detail: "folder" });
      this.save(str(row.id), { level: reasons[0]?.level ?? "none", reasons });
    }
  }

  /** The first verdict on a new message, from its envelope alone. The caller stores it. */
  assessEnvelope(message: MessageEnvelope, role: FolderRole): RiskAssessment {
    if (isSentOrDrafts(role)) return HARMLESS;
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
      this.context(),
    );
  }

  /** Assesses a stored message with all that is known of it, and keeps the verdict. */
  assess(messageId: string, headers?: HeaderMap | null): RiskAssessment | null {
    const row = this.stmt(`${ROWS} WHERE m.id = ?`).get(messageId);
    if (!row) return null;
    const assessment = this.assessRow(row, headers);
    this.save(messageId, assessment);
    return assessment;
  }

  private assessRow(row: Row, headers?: HeaderMap | null): RiskAssessment {
    const folderRole = row.role as FolderRole;
    if (isSentOrDrafts(folderRole)) return HARMLESS;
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
        headers: readStoredHeaders(row.headers_json) ?? headers,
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
   * Assesses some of the messages that have no verdict yet, newest first, and returns how many. It stops early when
   * long bodies take too long, so that it never blocks the window.
   */
  backfill(limit = BACKFILL_ROWS): number {
    if (this.isBackfillDone) return 0;
    const rows = this.stmt(
      "SELECT id FROM messages WHERE risk_level = '' AND deleted = 0 ORDER BY sort_date DESC LIMIT ?",
    ).all(limit);
    this.isBackfillDone = rows.length === 0;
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
