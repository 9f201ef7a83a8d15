import { setTimeout as sleep } from "node:timers/promises";
import type { Account } from "../../../common/records/accounts";
import type { IndexStatus } from "../../../common/records/ai";
import type { MessageSummary } from "../../../common/records/messages";
import { nextTurn } from "../../../core/turns";
import { inBackground } from "../../../engine/context";
import type { AiContext } from "../aiContext";
import { AiError } from "../aiError";
import { allowedAccounts, requireAllowed } from "../allowed";
import { type EmbedSource, embedDocuments, embedSource } from "./embedSource";
import { MailBodies } from "./mailBodies";

const AT_ONCE = 16;
const PAUSE_MS = 50;
const STOP_WAIT_MS = 5000;
/** The delay after a mail server or the embedding source couldn't be reached. */
const RETRY_MS = 10 * 60 * 1000;
/** The outside service that the index was turned on for, if any. */
const AGREED_KEY = "ai.index.service";

export interface FoundMail {
  message: MessageSummary;
  /** From 0 to 1. */
  score: number;
}

interface Counts {
  done: number;
  total: number;
  bytes: number;
}

/** The latest build. It is running while `ended` is pending. */
class Build {
  counts: Counts = { done: 0, total: 0, bytes: 0 };
  ended: Promise<void> | null = null;
  isStopped = false;
  /** Results that still arrive must not be stored. */
  isDiscarded = false;

  constructor(public error: string | null = null) {}

  discard(): void {
    this.isStopped = this.isDiscarded = true;
  }
}

/** Keeps a vector for every message in the mailbox, so that mail can be searched by meaning. */
export class InboxIndex {
  private build = new Build();
  private timer: NodeJS.Timeout | undefined;

  constructor(private readonly ai: AiContext) {}

  get isBuilding(): boolean {
    return this.build.ended !== null;
  }

  get isOn(): boolean {
    const { enabled, index } = this.ai.preferences;
    return enabled && index.enabled;
  }

  /** Turning the index on is the user's consent to the source that the switch names at that moment. */
  turnedOn(): void {
    this.ai.store.setKv(AGREED_KEY, embedSource(this.ai)?.service ?? null);
  }

  /** Turns the index off when its source has become an outside service, or a different one. */
  checkSource(): void {
    const { store, preferences, emit } = this.ai;
    if (!preferences.index.enabled) return;
    const service = embedSource(this.ai)?.service ?? null;
    if (service === store.getKv<string | null>(AGREED_KEY, null)) return;
    store.dropKv(AGREED_KEY);
    if (service === null) return;
    store.setSettings({ ai: { ...preferences, index: { ...preferences.index, enabled: false } } });
    this.build.isStopped = true;
    emit("ai:indexTurnedOff", {});
  }

  /** The source that texts may go to now. Checks first, since the search model's file can vanish unnoticed. */
  private source(): EmbedSource | null {
    this.checkSource();
    const source = embedSource(this.ai);
    return source?.service && !this.isOn ? null : source;
  }

  accounts(accountId?: string): Account[] {
    const { index } = this.ai.preferences;
    return allowedAccounts(this.ai.store, accountId).filter(({ id }) => index.accounts[id] !== false);
  }

  /** A model can write answers now. */
  canAnswer(): boolean {
    const { enabled, mode } = this.ai.preferences;
    if (!enabled) return false;
    if (mode === "local") return this.ai.local?.canChat() ?? false;
    const { routes } = this.ai;
    return routes.current().describe().provider !== null || (mode === "nuvelo" && routes.token.isUntried);
  }

  status(): IndexStatus {
    if (!this.isBuilding) this.build.counts = this.count();
    const { counts, error } = this.build;
    const source = embedSource(this.ai);
    return {
      ...counts,
      running: this.isBuilding,
      error,
      enabled: this.ai.preferences.index.enabled,
      embedder: source?.kind ?? null,
      isSentOut: Boolean(source?.service),
      available: this.isOn && counts.done > 0,
      canAnswer: this.canAnswer(),
    };
  }

  private count(): Counts {
    const { embeddings } = this.ai.store;
    const sum = (of: (accountId: string) => number) =>
      this.accounts().reduce((all, { id }) => all + of(id), 0);
    const total = sum((id) => embeddings.countIndexable(id));
    const stored = sum((id) => embeddings.count(id));
    // Mail that was moved to the trash keeps its vector.
    return { done: Math.min(stored, total), total, bytes: sum((id) => embeddings.bytes(id)) };
  }

  private tell(): IndexStatus {
    const status = this.status();
    this.ai.emit("ai:index", status);
    return status;
  }

  start(accountId?: string): IndexStatus {
    requireAllowed(this.ai.store, "askInbox", accountId, { checkSwitch: false });
    if (this.isBuilding) return this.status();
    const source = this.source();
    this.build = new Build(source ? null : "no-embeddings");
    this.build.counts = this.count();
    if (source) this.build.ended = this.run(this.build, this.accounts(accountId));
    return this.tell();
  }

  stop(): IndexStatus {
    this.build.isStopped = true;
    return this.status();
  }

  /** Stops permanently, when the program quits. */
  close(): void {
    clearTimeout(this.timer);
    this.build.discard();
  }

  async delete(): Promise<IndexStatus> {
    this.build.discard();
    await Promise.race([this.build.ended, sleep(STOP_WAIT_MS, undefined, { ref: false })]);
    // No build may start until the removal is complete.
    const removal = new Build();
    removal.ended = this.ai.store.embeddings.clear().finally(() => {
      removal.ended = null;
    });
    this.build = removal;
    await removal.ended;
    return this.tell();
  }

  async rebuild(): Promise<IndexStatus> {
    await this.delete();
    return this.start();
  }

  /** Starts a build after the delay, if the index is still on then. */
  schedule(delayMs: number): void {
    clearTimeout(this.timer);
    this.timer = setTimeout(() => {
      if (!this.isOn || this.isBuilding) return;
      inBackground(async () => {
        if (this.ai.preferences.choiceMade || !embedSource(this.ai)?.service) this.start();
      });
    }, delayMs);
    this.timer.unref();
  }

  private async run(build: Build, accounts: Account[]): Promise<void> {
    const bodies = new MailBodies(this.ai.engine);
    try {
      await nextTurn();
      for (const { id } of accounts) {
        const missing = await this.ai.store.embeddings.missing(id);
        for (let at = 0; at < missing.length && !build.isStopped; at += AT_ONCE) {
          // The user can exclude an account at any time.
          if (this.accounts(id).length === 0) break;
          const isWork = await this.add(build, bodies, missing.slice(at, at + AT_ONCE));
          if (isWork && !build.isDiscarded) this.tell();
          await (isWork ? sleep(PAUSE_MS, undefined, { ref: false }) : nextTurn());
        }
      }
      if (bodies.areServersMissing && !build.isStopped) this.schedule(RETRY_MS);
    } catch (error) {
      build.error = (error as Error).message;
      if (error instanceof AiError && error.retryable && !build.isStopped) this.schedule(RETRY_MS);
    } finally {
      build.ended = null;
      if (!build.isDiscarded) this.tell();
    }
  }

  /** Each message is tried once per build, whether it gets a vector or not. False when there was none to try. */
  private async add(build: Build, bodies: MailBodies, ids: string[]): Promise<boolean> {
    const source = this.source();
    const letters = [];
    for (const id of ids) {
      const text = build.isStopped ? null : await bodies.textOf(id, source?.service === null);
      if (text !== null) letters.push(text);
    }
    if (letters.length === 0 || build.isStopped) return false;
    const texts = letters.map(({ text }) => text);
    const answer = source && (await embedDocuments(source, texts));
    if (!answer) throw new AiError("invalid", "no-embeddings");
    if (build.isDiscarded) return false;
    const { model, vectors } = answer;
    const found = letters.flatMap(({ message: { id, accountId } }, i) => {
      const vector = vectors[i];
      return vector ? [{ messageId: id, accountId, model, vector }] : [];
    });
    const stored = this.ai.store.embeddings.add(found);
    build.counts.done = Math.min(build.counts.done + stored, build.counts.total);
    build.counts.bytes += found.reduce((sum, { vector }) => sum + vector.length * 4, 0);
    return true;
  }

  /** The mail closest in meaning, best first; null when the index can't answer. */
  async find(
    query: string,
    accounts: Account[],
    count: number,
    leastScore: number,
  ): Promise<FoundMail[] | null> {
    const source = this.isOn ? this.source() : null;
    // The built-in model knows only words in Latin script: any other query would get the same arbitrary mail.
    if (!source || (source.kind === "this-pc" && !/\p{Script=Latin}/u.test(query))) return null;
    this.ai.routes.unaskedSummaries.withdraw();
    const answer = await source.embed([query], "query").catch(() => null);
    const vector = answer?.vectors[0];
    if (!answer || !vector?.length) return null;
    const accountIds = accounts.map(({ id }) => id);
    const { embeddings } = this.ai.store;
    // Some may have been deleted or moved to the trash since.
    const nearest = await embeddings.nearest(vector, answer.model, accountIds, 2 * count, leastScore);
    return nearest
      .flatMap(({ messageId, score }) => {
        const message = this.ai.store.getMessage(messageId);
        return message && this.isAskedAbout(message) ? [{ message, score }] : [];
      })
      .slice(0, count);
  }

  /** Whether any messages still lack a vector. */
  isBehind(accounts: readonly Account[]): boolean {
    const { embeddings } = this.ai.store;
    return accounts.some(({ id }) => embeddings.count(id) < embeddings.countIndexable(id));
  }

  isAskedAbout({ flags, folderId }: MessageSummary): boolean {
    const role = this.ai.store.getFolder(folderId)?.role;
    return !flags.deleted && role !== "spam" && role !== "trash" && role !== "drafts";
  }
}
