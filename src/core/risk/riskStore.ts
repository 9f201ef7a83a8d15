import { domainOfEmail } from "../../common/addresses";
import type { FolderRole, Identity } from "../../common/records/accounts";
import type { HeaderMap } from "../../common/records/categories";
import type { AuthResults, EmailAddress, MessageEnvelope } from "../../common/records/messages";
import type { RiskAssessment, RiskLevel, RiskReason } from "../../common/records/risk";
import { KNOWN, knownPeopleRevision } from "../contacts/knownPeople";
import { registrableDomain } from "../domains";
import type { Connection } from "../store/connection";
import { json, nullableStr, parse, type Row, str } from "../store/rows";
import { type Prepare, preparing } from "../store/statements";
import { assessRisk, type RiskContext } from "./assessRisk";
import { normalizeName } from "./brands";

const CONTEXT_MS = 5000;
const KNOWN_NAME_MIN = 5;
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

/** Assesses messages as more of them becomes known, and keeps the verdicts. */
export class RiskStore {
  private readonly stmt: Prepare;
  private held?: { context: RiskContext; at: number; basis: string };
  private backfilled = false;

  constructor(private readonly db: Connection) {
    this.stmt = preparing(db);
  }

  /** Addresses the user has written to, answered or keeps in an address book. */
  knownSenders(): string[] {
    return this.stmt(`SELECT email FROM people WHERE ${KNOWN}`)
      .all()
      .map((row) => str(row.email));
  }

  /** The people the user knows, as of at most five seconds ago. */
  context(): RiskContext {
    const now = Date.now();
    if (this.held && now - this.held.at < CONTEXT_MS) return this.held.context;
    const accounts = this.stmt("SELECT email, identities_json FROM accounts").all();
    const basis = `${knownPeopleRevision(this.db)} ${json(accounts)}`;
    const context = this.held?.basis === basis ? this.held.context : this.buildContext(accounts);
    this.held = { context, at: now, basis };
    return context;
  }

  private buildContext(accounts: Row[]): RiskContext {
    const knownEmails = new Set<string>();
    const knownDomains = new Set<string>();
    const knownNames = new Map<string, Set<string>>();
    const own = new Set<string>();
    const hosts = new Set<string>();

    for (const row of this.stmt(`SELECT email, name, book_name FROM people WHERE ${KNOWN}`).all()) {
      const email = str(row.email).toLowerCase();
      if (!email.includes("@")) continue;
      knownEmails.add(email);
      hosts.add(domainOfEmail(email));
      for (const name of [str(row.book_name), str(row.name)].map(normalizeName)) {
        if (!name.includes(" ") || name.length < KNOWN_NAME_MIN) continue;
        const bearers = knownNames.get(name);
        if (bearers) bearers.add(email);
        else knownNames.set(name, new Set([email]));
      }
    }
    for (const row of accounts) {
      const identities = parse<Identity[]>(row.identities_json, []);
      for (const email of [str(row.email), ...identities.map((identity) => identity.email)]) {
        if (email) own.add(email.toLowerCase());
      }
    }
    for (const email of own) hosts.add(domainOfEmail(email));
    for (const host of hosts) if (host) knownDomains.add(registrableDomain(host));
    return { knownEmails, knownDomains, knownNames, own };
  }

  store(messageId: string, { level, reasons }: RiskAssessment): void {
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
    this.store(messageId, assessment);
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
   * Assesses some of the messages that never were, newest first; answers how many. It stops early when
   * long bodies take their time, so that nobody waits for it.
   */
  backfill(limit = BACKFILL_ROWS): number {
    if (this.backfilled) return 0;
    const rows = this.stmt(
      "SELECT id FROM messages WHERE risk_level = '' AND deleted = 0 ORDER BY sort_date DESC LIMIT ?",
    ).all(limit);
    this.backfilled = rows.length === 0;
    const end = performance.now() + BACKFILL_MS;
    let assessed = 0;
    this.db.transaction(() => {
      for (const row of rows) {
        if (assessed > 0 && performance.now() > end) break;
        this.assess(str(row.id));
        assessed++;
      }
    })();
    return assessed;
  }
}
