import { createHash } from "node:crypto";
import type { SentToken } from "../../common/records/tracking";
import { DAY_MS } from "../../common/time";
import type { MailDb } from "../../core/mailDb";
import { type TrackingService, trackingBaseUrl } from "./trackingService";

const PENDING_KEY = "tracking.pendingTokens";
const RESYNC_KEY = "tracking.tokenResync";
const TOKENS_BATCH = 500;
const REMEMBERED_DAYS = 90;
const FIRST_WAIT_MS = 5000;
const WAIT_MAX_MS = 15 * 60 * 1000;

/**
 * How far the tokens of earlier mail are registered. `marker` stands for the service, the key and the program's
 * version; when it changes, registration starts over.
 */
interface Resync {
  marker: string;
  after: SentToken | null;
  done: boolean;
}

const pendingTokens = (store: MailDb) => store.getKv<SentToken[]>(PENDING_KEY, []);

/** Queues tokens, without duplicates, until the service has registered them. */
export function queueTokens(store: MailDb, tokens: readonly SentToken[]): void {
  const pending = pendingTokens(store);
  const queued = new Set(pending.map(({ token }) => token));
  store.setKv(PENDING_KEY, [...pending, ...tokens.filter(({ token }) => !queued.has(token))]);
}

export function backoffMs(failures: number): number {
  return failures === 0 ? 0 : Math.min(WAIT_MAX_MS, FIRST_WAIT_MS * 2 ** (failures - 1));
}

/**
 * Registers tokens with the tracking service: new ones at once, and earlier ones again when the service or this
 * program's version changes. A token stands for one recipient of a tracked message.
 */
export class TokenRegistrar {
  private failures = 0;
  private nextAt = 0;
  private running: Promise<boolean> | null = null;

  constructor(
    private readonly store: MailDb,
    private readonly service: TrackingService,
    private readonly appVersion: string,
  ) {}

  async add(tokens: readonly SentToken[]): Promise<boolean> {
    if (tokens.length === 0) return true;
    queueTokens(this.store, tokens);
    this.nextAt = 0;
    return this.run();
  }

  /** True when all tokens are registered; the delay grows after each failure. Never throws. */
  run(): Promise<boolean> {
    if (this.running) return this.running;
    if (Date.now() < this.nextAt) return Promise.resolve(false);
    this.running = this.registerAll().finally(() => {
      this.running = null;
    });
    return this.running;
  }

  private async registerAll(): Promise<boolean> {
    try {
      await this.sendPending();
      await this.registerEarlierTokens();
      this.failures = 0;
      this.nextAt = 0;
      return true;
    } catch {
      this.failures++;
      this.nextAt = Date.now() + backoffMs(this.failures);
      return false;
    }
  }

  private async sendPending(): Promise<void> {
    for (let batch = this.nextBatch(); batch.length > 0; batch = this.nextBatch()) {
      await this.service.registerTokens(batch);
      const sent = new Set(batch.map(({ token }) => token));
      const left = pendingTokens(this.store).filter(({ token }) => !sent.has(token));
      this.store.setKv(PENDING_KEY, left);
    }
  }

  private nextBatch(): SentToken[] {
    return pendingTokens(this.store).slice(0, TOKENS_BATCH);
  }

  private async registerEarlierTokens(): Promise<void> {
    const marker = this.marker();
    const stored = this.store.getKv<Resync | null>(RESYNC_KEY, null);
    let state: Resync = stored?.marker === marker ? stored : { marker, after: null, done: false };
    const since = new Date(Date.now() - REMEMBERED_DAYS * DAY_MS).toISOString();
    while (!state.done) {
      const batch = this.store.tracking.listTokenPage(since, state.after, TOKENS_BATCH);
      if (batch.length > 0) await this.service.registerTokens(batch);
      state = { marker, after: batch.at(-1) ?? state.after, done: batch.length < TOKENS_BATCH };
      this.store.setKv(RESYNC_KEY, state);
    }
  }

  private marker(): string {
    const { serviceUrl, apiKey } = this.service;
    const keyHash = createHash("sha256").update(apiKey).digest("hex").slice(0, 16);
    return [trackingBaseUrl(serviceUrl), keyHash, this.appVersion].join("|");
  }
}
