import type { WorkerContext } from "./workerContext";

interface Listeners {
  onChange(): Promise<void>;
  /** Push works, or works again. */
  onReconnected(): void;
}

/** Detects changes in the inbox by push, or by polling while push is down. */
export class InboxWatch {
  private isOn = false;
  private isPushStarted = false;
  /** Whether push has a live connection. */
  isPushAlive = false;
  private stopPush: (() => void) | null = null;
  /** Numbers the push connections, since an old one can still report while the next one starts. */
  private pushNumber = 0;
  private peekTimer: NodeJS.Timeout | undefined;
  private lastPeek = "";

  constructor(
    private readonly context: WorkerContext,
    private readonly listeners: Listeners,
  ) {}

  async start(): Promise<void> {
    this.isOn = true;
    const { fallbackPollMs } = this.context.options;
    if (fallbackPollMs) {
      this.peekTimer = setInterval(() => void (this.isPushAlive || this.peek()), fallbackPollMs);
    }
    await this.startPush();
  }

  stop(): void {
    this.isOn = false;
    clearInterval(this.peekTimer);
    this.endPush();
    this.isPushStarted = false;
  }

  /** The connection may be dead although it looks alive. */
  async restart(): Promise<void> {
    this.endPush();
    await this.startPush();
  }

  /** A worker that started offline had no inbox to watch yet. */
  ensurePush(): void {
    if (this.isOn && !this.isPushStarted) void this.startPush();
  }

  private async startPush(): Promise<void> {
    const { provider, options } = this.context;
    const inbox = this.context.folder("inbox");
    if (this.context.isStopped || !inbox) return;
    this.isPushStarted = true;
    const { pushHeartbeatMs, pushAnswerMs } = options;
    const push = ++this.pushNumber;
    try {
      const stop = await provider.watch(inbox, () => void this.listeners.onChange(), {
        onState: ({ alive }) => {
          if (push !== this.pushNumber) return;
          if (alive && !this.isPushAlive) this.listeners.onReconnected();
          this.isPushAlive = alive;
        },
        // Push got no reply to its heartbeat, so the account's other connection may be dead, too. `onlyIfQuiet`
        // spares it while it is still receiving answers.
        onDead: () => provider.resetConnection({ onlyIfQuiet: true }),
        ...(pushHeartbeatMs && { heartbeatMs: pushHeartbeatMs }),
        ...(pushAnswerMs && { answerMs: pushAnswerMs }),
      });
      if (push === this.pushNumber) this.stopPush = stop;
      else stop();
    } catch {
      // The inbox is polled instead.
    }
  }

  private endPush(): void {
    this.pushNumber++;
    this.stopPush?.();
    this.stopPush = null;
    this.isPushAlive = false;
  }

  /** One cheap request, and a sync only if the result has changed. */
  private async peek(): Promise<void> {
    const inbox = this.context.folder("inbox");
    if (!inbox || this.context.isStopped) return;
    try {
      const { uidNext, messages } = await this.context.provider.peekFolder(inbox);
      const seen = `${uidNext}:${messages}`;
      if (seen === this.lastPeek) return;
      this.lastPeek = seen;
      await this.listeners.onChange();
    } catch {
      // The next poll comes soon.
    }
  }
}
