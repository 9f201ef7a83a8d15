import type { AiLabel, AiSummary, AiUsageRecord, FollowUpState } from "../../common/records/ai";
import type { PriorityLabel } from "../../common/records/messages";
import { newId, nowIso } from "../ids";
import { listIdsNewestFirst } from "../mail/listings";
import { boolToInt, json, num, parse, str } from "../store/rows";
import type { Store } from "../store/store";
import { insertRow, upsertRow } from "../store/writeRow";

export class AiStore {
  constructor(private readonly store: Store) {}

  recordUsage(usage: AiUsageRecord): void {
    insertRow(this.store, "ai_usage", {
      id: newId(),
      at: usage.at ?? nowIso(),
      feature: usage.feature,
      provider: usage.provider,
      model: usage.model,
      tokens_in: usage.tokensIn,
      tokens_out: usage.tokensOut,
      latency_ms: usage.latencyMs,
      ok: boolToInt(usage.ok),
      error: usage.error ?? null,
    });
  }

  getSummary(threadId: string, accountId: string): AiSummary | null {
    const row = this.store
      .stmt("SELECT * FROM ai_summaries WHERE thread_id = ? AND account_id = ?")
      .get(threadId, accountId);
    if (!row) return null;
    return {
      threadId,
      accountId,
      lastMessageId: str(row.last_message_id),
      ...parse<Pick<AiSummary, "summary" | "asks" | "dates">>(row.summary_json, {
        summary: "",
        asks: [],
        dates: [],
      }),
      model: str(row.model),
      createdAt: str(row.created_at),
    };
  }

  setSummary(summary: AiSummary): void {
    const { asks, dates } = summary;
    const row = {
      thread_id: summary.threadId,
      account_id: summary.accountId,
      last_message_id: summary.lastMessageId,
      summary_json: json({ summary: summary.summary, asks, dates }),
      model: summary.model,
      created_at: summary.createdAt,
    };
    upsertRow(this.store, "ai_summaries", row, { key: ["thread_id", "account_id"] });
  }

  /** Skips messages that are gone by now. Returns how many were stored. */
  setLabels(labels: AiLabel[]): number {
    const now = nowIso();
    const upsert = this.store.stmt(
      `INSERT INTO ai_labels (message_id, account_id, label, confidence, model, created_at)
       SELECT id, ?, ?, ?, ?, ? FROM messages WHERE id = ?
       ON CONFLICT (message_id) DO UPDATE SET label = excluded.label, confidence = excluded.confidence,
         model = excluded.model, created_at = excluded.created_at`,
    );
    return this.store.transaction(() =>
      labels.reduce(
        (count, { messageId, accountId, label, confidence, model }) =>
          count + upsert.run(accountId, label, confidence, model, now, messageId).changes,
        0,
      ),
    );
  }

  getLabel(messageId: string): Pick<AiLabel, "label" | "confidence" | "model"> | null {
    const row = this.store.stmt("SELECT * FROM ai_labels WHERE message_id = ?").get(messageId);
    return row
      ? { label: str(row.label) as PriorityLabel, confidence: num(row.confidence), model: str(row.model) }
      : null;
  }

  /** Inbox mail that has no label, newest first. */
  async unlabelledInbox(accountId: string): Promise<string[]> {
    const inboxes = this.store
      .stmt("SELECT id FROM folders WHERE account_id = ? AND role = 'inbox'")
      .all(accountId);
    const where = ["m.deleted = 0", "NOT EXISTS (SELECT 1 FROM ai_labels l WHERE l.message_id = m.id)"];
    const ids = await Promise.all(
      inboxes.map(({ id }) =>
        listIdsNewestFirst(this.store, { where: ["m.folder_id = ?"], values: [id] }, { where, values: [] }),
      ),
    );
    return ids.flat();
  }

  /** `trackedId` is the id of a `TrackedMessage`, a sent letter with read tracking. */
  setFollowUpState(trackedId: string, state: FollowUpState, until: string | null): void {
    const row = { tracked_id: trackedId, state, until, updated_at: nowIso() };
    upsertRow(this.store, "ai_followups", row, { key: ["tracked_id"] });
  }

  clearFollowUpState(trackedId: string): void {
    this.store.stmt("DELETE FROM ai_followups WHERE tracked_id = ?").run(trackedId);
  }

  hiddenFollowUps(now: string): Set<string> {
    const rows = this.store
      .stmt(
        "SELECT tracked_id FROM ai_followups WHERE state = 'dismissed' OR (state = 'snoozed' AND until > ?)",
      )
      .all(now);
    return new Set(rows.map((row) => str(row.tracked_id)));
  }
}
