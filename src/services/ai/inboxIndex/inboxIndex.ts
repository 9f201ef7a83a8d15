import { setTimeout as sleep } from "node:timers/promises";
import type { Account } from "../../../common/records/accounts";
import type { IndexStatus } from "../../../common/records/ai";
import type { MessageSummary } from "../../../common/records/messages";
import { inBackground } from "../../../engine/context";
import type { AiContext } from "../aiContext";
import { aiAllowedAccounts, requireAiAllowed } from "../allowed";
import { type EmbedSource, embedSource } from "./embedSource";
import { IndexBuild, type IndexProgress } from "./indexBuild";
import { turnOffIfSourceChanged } from "./indexConsent";

const STOP_TIMEOUT_MS = 5000;
/** The delay after a mail server or the embedding source couldn't be reached. */
const RETRY_MS = 10 * 60 * 1000;

export interface FoundMail {
  message: MessageSummary;
  /** From 0 to 1. */
  score: number;
}

/** Keeps a vector for every message in the mailbox, so that mail can be searched by meaning. */
export class InboxIndex {
  /** The build in progress. */
  private build: IndexBuild | null = null;
  /** The deletion in progress. No build may start until it is complete. */
  private clearing: Promise<void> | null = null;
  /** Why the last build failed or couldn't start. */
  private error: string | null = null;
  private timer: NodeJS.Timeout | undefined;

  constructor(private readonly ai: AiContext) {}

  get isOn(): boolean {
    const { enabled, index } = this.ai.preferences;
    return enabled && index.enabled;
  }

  turnOffIfSourceChanged(): void {
    if (turnOffIfSourceChanged(this.ai)) this.build?.stop();
  }

  /**
   * Where texts may be sent. First turns the index off if the source has changed, for example because the search
   * model's file was deleted.
   */
  private resolveSource(): EmbedSource | null {
    this.turnOffIfSourceChanged();
    const source = embedSource(this.ai);
    return source?.outsideService && !this.isOn ? null : source;
  }

  includedAccounts(accountId?: string): Account[] {
    const { index } = this.ai.preferences;
    return aiAllowedAccounts(this.ai.store, accountId).filter(({ id }) => index.accounts[id] !== false);
  }

  /** True during a deletion, too. */
  get isBuilding(): boolean {
    return this.build !== null || this.clearing !== null;
  }

  /** Starts a build after the delay, if the index is still on then. */
  scheduleBuild(delayMs: number): void {
    clearTimeout(this.timer);
    this.timer = setTimeout(() => {
      if (!this.isOn || this.isBuilding) return;
      inBackground(async () => {
        // Until the user has chosen where AI runs, no text goes to an outside service.
        if (this.ai.preferences.choiceMade || !embedSource(this.ai)?.outsideService) this.start();
      });
    }, delayMs);
    this.timer.unref();
  }

  start(accountId?: string): IndexStatus {
    // AI must be on, but the feature "askInbox" may be switched off.
    requireAiAllowed(this.ai.store, "askInbox", accountId, { checkSwitch: false });
    if (this.isBuilding) return this.status();
    this.error = this.resolveSource() ? null : "no-embeddings";
    if (!this.error) inBackground(() => this.runBuild(this.includedAccounts(accountId)));
    return this.emitStatus();
  }

  private async runBuild(accounts: Account[]): Promise<void> {
    const build = new IndexBuild(this.ai, this.measureProgress(), {
      accounts,
      isIncluded: (accountId) => this.includedAccounts(accountId).length > 0,
      resolveSource: () => this.resolveSource(),
      onProgress: () => this.emitStatus(),
    });
    this.build = build;
    const { error, isWorthRetrying } = await build.result;
    if (build.isDiscarded) return;
    this.build = null;
    this.error = error;
    if (isWorthRetrying && !build.isStopped) this.scheduleBuild(RETRY_MS);
    this.emitStatus();
  }

  stop(): IndexStatus {
    this.build?.stop();
    return this.status();
  }

  /** Stops permanently, when the program quits. */
  close(): void {
    clearTimeout(this.timer);
    this.build?.discard();
  }

  async delete(): Promise<IndexStatus> {
    this.clearing ??= this.clear().finally(() => {
      this.clearing = null;
    });
    await this.clearing;
    return this.emitStatus();
  }

  private async clear(): Promise<void> {
    this.build?.discard();
    await Promise.race([this.build?.result, sleep(STOP_TIMEOUT_MS, undefined, { ref: false })]);
    this.build = null;
    this.error = null;
    await this.ai.store.embeddings.clear();
  }

  async rebuild(): Promise<IndexStatus> {
    await this.delete();
    return this.start();
  }

  status(): IndexStatus {
    const progress = this.progress();
    const source = embedSource(this.ai);
    return {
      ...progress,
      running: this.isBuilding,
      error: this.error,
      enabled: this.ai.preferences.index.enabled,
      embedder: source?.kind ?? null,
      sendsMailOut: Boolean(source?.outsideService),
      available: this.isOn && progress.done > 0,
      canAnswer: this.canAnswer(),
    };
  }

  private emitStatus(): IndexStatus {
    const status = this.status();
    this.ai.emit("ai:index", status);
    return status;
  }

  private progress(): IndexProgress {
    if (this.build) return this.build.progress;
    return this.clearing ? { done: 0, total: 0, bytes: 0 } : this.measureProgress();
  }

  private measureProgress(): IndexProgress {
    const { embeddings } = this.ai.store;
    const sum = (of: (accountId: string) => number) =>
      this.includedAccounts().reduce((all, { id }) => all + of(id), 0);
    const total = sum((id) => embeddings.countIndexable(id));
    const stored = sum((id) => embeddings.count(id));
    // Mail that was moved to the trash keeps its vector.
    return { done: Math.min(stored, total), total, bytes: sum((id) => embeddings.estimateBytes(id)) };
  }

  /** A model can write answers now. */
  canAnswer(): boolean {
    const { enabled, mode } = this.ai.preferences;
    if (!enabled) return false;
    if (mode === "local") return this.ai.local?.canChat() ?? false;
    const { currentRouter } = this.ai;
    return (
      currentRouter.get().describe().provider !== null ||
      (mode === "nuvelo" && currentRouter.gatewayToken.isUntried)
    );
  }

  /** The mail closest in meaning, best first; null when the index can't answer. */
  async find(
    query: string,
    accounts: Account[],
    count: number,
    minScore: number,
  ): Promise<FoundMail[] | null> {
    const source = this.isOn ? this.resolveSource() : null;
    // The built-in model knows only words in Latin script: any other query would get the same arbitrary mail.
    if (!source || (source.kind === "this-pc" && !/\p{Script=Latin}/u.test(query))) return null;
    this.ai.currentRouter.automaticSummaries.cancelAll();
    const answer = await source.embed([query], "query").catch(() => null);
    const vector = answer?.vectors[0];
    if (!answer || !vector?.length) return null;
    const accountIds = accounts.map(({ id }) => id);
    const { embeddings } = this.ai.store;
    // Some may have been deleted or moved to the trash since.
    const nearest = await embeddings.findNearest(vector, answer.model, accountIds, 2 * count, minScore);
    return nearest
      .flatMap(({ messageId, score }) => {
        const message = this.ai.store.getMessage(messageId);
        return message && this.isSearchable(message) ? [{ message, score }] : [];
      })
      .slice(0, count);
  }

  /** Whether any messages still lack a vector. Counting the vectors wouldn't tell, since deleted mail keeps its own. */
  async hasUnindexedMail(accounts: readonly Account[]): Promise<boolean> {
    const { embeddings } = this.ai.store;
    const missing = await Promise.all(accounts.map(({ id }) => embeddings.listWithoutVector(id)));
    return missing.some((ids) => ids.length > 0);
  }

  isSearchable({ flags, folderId }: MessageSummary): boolean {
    const role = this.ai.store.getFolder(folderId)?.role;
    return !flags.deleted && role !== "spam" && role !== "trash" && role !== "drafts";
  }
}
