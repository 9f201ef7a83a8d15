import { setTimeout as sleep } from "node:timers/promises";
import type { ImapFlow } from "imapflow";
import type { WatchOptions, WatchState } from "../mailProvider";
import { signOut } from "./imapConnection";

const BACKOFF_MS = [1000, 2000, 5000, 10_000, 30_000];
const HEARTBEAT_MS = 10_000;
const REPLY_TIMEOUT_MS = 4000;
/** A thousand messages marked on another device are reported once. */
const DEBOUNCE_MS = 50;
const CHANGE_EVENTS = ["exists", "expunge", "flags"] as const;

/**
 * Keeps a separate connection waiting on one mailbox and reports every change there. It reconnects after
 * every failure until it is stopped.
 */
export class MailboxWatcher {
  private client: ImapFlow | null = null;
  private isStopped = false;
  private isConnecting = false;
  private attempt = 0;
  private reconnects = 0;
  private wasConnected = false;
  private isAlive = false;
  private retryTimer: NodeJS.Timeout | undefined;
  private beatTimer: NodeJS.Timeout | undefined;
  private changeTimer: NodeJS.Timeout | undefined;

  constructor(
    private readonly makeClient: () => Promise<ImapFlow>,
    private readonly path: string,
    private readonly onChange: () => void,
    private readonly options: WatchOptions = {},
  ) {}

  get state(): WatchState {
    return { alive: this.isAlive, reconnects: this.reconnects };
  }

  /** Resolves after the first attempt, whether it succeeded or will be repeated. */
  async start(): Promise<void> {
    await this.open();
  }

  stop(): void {
    this.isStopped = true;
    clearTimeout(this.retryTimer);
    clearTimeout(this.changeTimer);
    const client = this.detach();
    if (client?.usable) void signOut(client);
    else client?.close();
  }

  private async open(): Promise<void> {
    if (this.isStopped || this.isConnecting) return;
    this.isConnecting = true;
    let client: ImapFlow | undefined;
    try {
      client = await this.makeClient();
      await client.connect();
      if (!this.isStopped) await client.mailboxOpen(this.path);
      if (this.isStopped) {
        void signOut(client);
        return;
      }
      this.attach(client);
    } catch {
      client?.close();
      this.scheduleReconnect();
    } finally {
      this.isConnecting = false;
    }
  }

  private attach(client: ImapFlow): void {
    for (const event of CHANGE_EVENTS) client.on(event, this.reportSoon);
    client.once("close", () => {
      if (client !== this.client) return;
      this.detach();
      this.scheduleReconnect();
    });
    this.client = client;
    this.attempt = 0;
    const beat = () => void this.ping(client);
    this.beatTimer = setInterval(beat, this.options.heartbeatMs ?? HEARTBEAT_MS);
    this.setAlive(true);
    if (this.wasConnected) {
      this.reconnects++;
      this.options.onState?.(this.state);
    }
    this.wasConnected = true;
    // Mail that arrived before the watch started has not been reported.
    this.onChange();
  }

  private readonly reportSoon = (): void => {
    this.changeTimer ??= setTimeout(() => {
      this.changeTimer = undefined;
      if (!this.isStopped) this.onChange();
    }, DEBOUNCE_MS);
  };

  /** A connection can die silently, so it is tested with a command. */
  private async ping(client: ImapFlow): Promise<void> {
    const answer = client.noop().then(
      () => client.usable,
      () => false,
    );
    const silence = sleep(this.options.answerMs ?? REPLY_TIMEOUT_MS, false, { ref: false });
    const isAnswered = await Promise.race([answer, silence]);
    if (isAnswered || client !== this.client) return;
    this.detach();
    client.close();
    this.options.onDead?.();
    this.scheduleReconnect(0);
  }

  private scheduleReconnect(delay?: number): void {
    if (this.isStopped || this.retryTimer) return;
    const backoff = BACKOFF_MS[Math.min(this.attempt, BACKOFF_MS.length - 1)];
    this.attempt++;
    this.retryTimer = setTimeout(() => {
      this.retryTimer = undefined;
      void this.open();
    }, delay ?? backoff);
  }

  private detach(): ImapFlow | null {
    const { client } = this;
    this.client = null;
    clearInterval(this.beatTimer);
    for (const event of CHANGE_EVENTS) client?.off(event, this.reportSoon);
    this.setAlive(false);
    return client;
  }

  private setAlive(alive: boolean): void {
    if (alive === this.isAlive) return;
    this.isAlive = alive;
    this.options.onState?.(this.state);
  }
}
