import type { MailDb } from "../../core/mailDb";
import { type EngineContext, type EngineService, inBackground } from "../context";
import { redrawInboxes } from "./affectedMail";

const ROWS_BATCH = 300;
const PAUSE_MS = 250;
const RISK_DELAY_MS = 2500;
const SNIPPET_DELAY_MS = 500;

/** Updates mail that was stored by an earlier version, a few rows at a time: first the risk, then the conversations and the snippets. */
export class StoredMailUpgrade implements EngineService {
  private timer: NodeJS.Timeout | undefined;
  private readonly changedAccountIds = new Set<string>();

  constructor(private readonly context: EngineContext) {}

  start(): void {
    this.after(RISK_DELAY_MS, () =>
      inBackground(async () => {
        await this.context.store.risk.warmUp();
        this.assessRisk();
      }),
    );
  }

  stop(): void {
    clearTimeout(this.timer);
  }

  private after(delay: number, step: () => void): void {
    this.timer = setTimeout(step, delay);
  }

  private assessRisk(): void {
    const { store } = this.context;
    if (attempt(() => store.risk.backfill(ROWS_BATCH), 0) > 0) {
      this.after(PAUSE_MS, () => this.assessRisk());
      return;
    }
    redrawInboxes(this.context);
    this.after(SNIPPET_DELAY_MS, () => this.gatherReplies());
  }

  private gatherReplies(): void {
    const hasMore = attempt(() => this.context.store.gatherStoredReplies(ROWS_BATCH), false);
    this.after(PAUSE_MS, () => (hasMore ? this.gatherReplies() : this.refreshSnippets()));
  }

  private refreshSnippets(): void {
    const ended = { done: true, changed: [] };
    const { done, changed } = attempt(() => this.context.store.refreshQuoteFreeSnippets(ROWS_BATCH), ended);
    for (const accountId of changed) this.changedAccountIds.add(accountId);
    if (done) redrawInboxes(this.context, this.changedAccountIds);
    else this.after(PAUSE_MS, () => this.refreshSnippets());
  }
}

/** Resets stored mail to what an earlier version would have left, to test the update. */
export function resetCategoriesAndRisk(store: MailDb): void {
  store.transaction(() => {
    store.db.exec("UPDATE messages SET category = '', category_src = '', risk_level = '', risk_json = '[]'");
    store.db.exec("DELETE FROM settings WHERE key LIKE 'inboxSorted:%'");
  });
}

/** After a failed step, the update resumes at the next start. */
function attempt<T>(step: () => T, otherwise: T): T {
  try {
    return step();
  } catch (error) {
    console.warn("[main] renewing stored mail", error);
    return otherwise;
  }
}
