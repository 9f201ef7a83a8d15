import type { DrawingNote } from "../../common/records/drawing";
import type { HangCause } from "../desktop";
import type { DevToolsSession } from "./devtools";
import { type ThreadTime, threadTimes } from "./threadTimes";

const CHECK_MS = 1000;
/** Processor time, counted from the second check without an answer. */
const BUSY_LIMIT_MS = 5000;
/** Large content legitimately takes longer. */
const EXTRA_MS_PER_CHARACTER = 0.02;
/** Anybody can send a large mail, but a letter is the user's own work. */
const MOST_EXTRA_MS = { mail: 5000, letter: 55_000 };
/** A thread that uses less between two checks is waiting for something, not working. */
const IDLE_MS = 20;

/** A visible page must also draw a frame: its script can be idle while painting is stuck. */
const PING = "document.hidden || new Promise(requestAnimationFrame)";

interface WatchedWindow {
  note(): DrawingNote | null;
  /** The page has missed a check, or answers again. */
  onSilence(isSilent: boolean): void;
  onHang(cause: HangCause): void;
}

/** A thread of the page, of one of its frames, or of the process that paints the window. */
interface DrawingThread extends ThreadTime {
  pid: number;
  isGpu: boolean;
  /** Processor time that it has used without a pause while the page was silent. */
  busyMs: number;
}

/**
 * Detects a hung page. Silence alone proves nothing, since the machine may be asleep or overloaded, or a process may
 * be stopped. So this measures the processor time that one thread uses while the page is silent.
 */
export class Watchdog {
  private readonly timer = setInterval(() => void this.check(), CHECK_MS).unref();
  private hasAnswered = true;
  private isMeasuring = false;
  private threads: DrawingThread[] = [];
  private workingOn = "";
  private cause: HangCause = "layout";

  constructor(
    private readonly browser: DevToolsSession,
    private readonly page: DevToolsSession,
    private readonly window: WatchedWindow,
  ) {}

  stop(): void {
    clearInterval(this.timer);
  }

  /** Kills the page's process and those of its frames. The browser itself can't stop a page in the middle of layout. */
  killPage(): void {
    const doomed = this.threads.filter(({ isGpu, busyMs }) => !isGpu || busyMs >= BUSY_LIMIT_MS / 2);
    for (const pid of new Set(doomed.map(({ pid }) => pid))) {
      try {
        process.kill(pid, "SIGKILL");
      } catch {
        // It has already exited.
      }
    }
    this.threads = [];
  }

  private async check(): Promise<void> {
    const isSilent = !this.hasAnswered;
    this.hasAnswered = false;
    // An error counts as an answer too: the page is navigating away or has crashed.
    const answered = () => this.answered();
    this.page.send("Runtime.evaluate", { expression: PING, awaitPromise: true }).then(answered, answered);
    if (!isSilent) return;

    this.window.onSilence(true);
    await this.measure();
    const note = this.window.note();
    this.followWork(note);
    const limit = BUSY_LIMIT_MS + extraTime(note);
    if (this.threads.some(({ busyMs }) => busyMs >= limit)) this.window.onHang(this.cause);
    else this.probeCause();
  }

  /** When the page moves on to another mail, that mail must not be blamed for the previous one's time. */
  private followWork(note: DrawingNote | null): void {
    const id = note?.working.at(-1)?.id;
    if (id === undefined || id === this.workingOn) return;
    this.workingOn = id;
    for (const thread of this.threads) thread.busyMs = 0;
  }

  private answered(): void {
    this.hasAnswered = true;
    this.threads = [];
    this.cause = "layout";
    this.window.onSilence(false);
  }

  private async measure(): Promise<void> {
    if (this.isMeasuring) return;
    this.isMeasuring = true;
    const info = await this.browser.send("SystemInfo.getProcessInfo").catch(() => null);
    this.isMeasuring = false;
    if (!info || this.hasAnswered) return;

    const threads = info.processInfo
      .filter(({ type }) => type === "renderer" || type === "GPU")
      .flatMap(({ id: pid, type }) =>
        threadTimes(pid).map((time) => ({
          ...time,
          pid,
          isGpu: type === "GPU",
          busyMs: this.busyTime(time),
        })),
      );
    // A plug-in may keep its own process busy while that of the page is stopped.
    this.threads = threads.some(({ isStopped }) => isStopped) ? [] : threads;
  }

  private busyTime({ id, usedMs }: ThreadTime): number {
    const before = this.threads.find((known) => known.id === id);
    if (!before || usedMs - before.usedMs < IDLE_MS) return 0;
    // If the core itself was held up, the page's answer may just not have been read yet.
    return before.busyMs + Math.min(usedMs - before.usedMs, CHECK_MS);
  }

  /** The first command interrupts a running script, the second needs a free main thread. Layout lets neither through. */
  private probeCause(): void {
    this.cause = "layout";
    const found = (cause: HangCause) => () => {
      if (this.cause !== "painting") this.cause = cause;
    };
    this.page.send("Performance.getMetrics").then(found("script"), () => {});
    this.page.send("Runtime.evaluate", { expression: "0" }).then(found("painting"), () => {});
  }
}

function extraTime(note: DrawingNote | null): number {
  if (!note) return 0;
  const { working, changing, shown } = note;
  const extras = (working.length > 0 ? working : [...changing, ...shown]).map(({ size = 0, isQuote, kind }) =>
    Math.min(size * EXTRA_MS_PER_CHARACTER, MOST_EXTRA_MS[kind === "letter" || isQuote ? "letter" : "mail"]),
  );
  return Math.max(0, ...extras);
}
