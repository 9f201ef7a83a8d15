import { readFileSync } from "node:fs";
import type { HangCause } from "../desktop";
import type { DevToolsSession } from "./devtools";

const CHECK_MS = 1000;
/** Processor time, counted from the second check without an answer. The heaviest honest mail needs about half. */
const BUSY_LIMIT_MS = 5000;
/** A process that uses less between two checks is waiting for something, not working. */
const IDLE_MS = 20;

/** A page in sight must also draw: its script can be free while its painting is stuck. */
const PING = "document.hidden || new Promise(requestAnimationFrame)";

interface WatchdogListeners {
  /** The page has missed a check, or answers again. */
  onSilence(isSilent: boolean): void;
  onHang(cause: HangCause): void;
}

interface DrawingProcess {
  pid: number;
  isGpu: boolean;
  /** Processor time since it started. */
  usedMs: number;
  /** Processor time that it has used without a pause while the page was silent. */
  busyMs: number;
}

/**
 * Notices a page that hangs. Silence alone proves nothing, since the machine may be asleep or overloaded, or a process
 * may be stopped. So the clock that counts is the processor time that the browser uses up while the page is silent.
 */
export class Watchdog {
  private readonly timer = setInterval(() => void this.check(), CHECK_MS).unref();
  private hasAnswered = true;
  private isMeasuring = false;
  private processes: DrawingProcess[] = [];
  private cause: HangCause = "layout";

  constructor(
    private readonly browser: DevToolsSession,
    private readonly page: DevToolsSession,
    private readonly listeners: WatchdogListeners,
  ) {}

  stop(): void {
    clearInterval(this.timer);
  }

  /** Kills the page's process and those of its frames. The browser itself can't stop a page in the middle of layout. */
  killPage(): void {
    for (const { pid, isGpu, busyMs } of this.processes) {
      if (isGpu && busyMs < BUSY_LIMIT_MS / 2) continue;
      try {
        process.kill(pid, "SIGKILL");
      } catch {
        // It has ended by itself.
      }
    }
    this.processes = [];
  }

  private async check(): Promise<void> {
    const isSilent = !this.hasAnswered;
    this.hasAnswered = false;
    // An error is an answer too: the page is being left, or has crashed.
    const answered = () => this.answered();
    this.page.send("Runtime.evaluate", { expression: PING, awaitPromise: true }).then(answered, answered);
    if (!isSilent) return;

    this.listeners.onSilence(true);
    await this.measure();
    if (this.processes.some(({ busyMs }) => busyMs >= BUSY_LIMIT_MS)) this.listeners.onHang(this.cause);
    else this.probeCause();
  }

  private answered(): void {
    this.hasAnswered = true;
    this.processes = [];
    this.cause = "layout";
    this.listeners.onSilence(false);
  }

  private async measure(): Promise<void> {
    if (this.isMeasuring) return;
    this.isMeasuring = true;
    const info = await this.browser.send("SystemInfo.getProcessInfo").catch(() => null);
    this.isMeasuring = false;
    if (!info || this.hasAnswered) return;

    const drawing = info.processInfo.filter(
      ({ type, id }) => id > 0 && (type === "renderer" || type === "GPU"),
    );
    // A plug-in may keep its own process busy while that of the page is stopped.
    if (drawing.some(({ id }) => isStopped(id))) this.processes = [];
    else
      this.processes = drawing.map(({ id, type, cpuTime }) =>
        this.sample(id, type === "GPU", cpuTime * 1000),
      );
  }

  private sample(pid: number, isGpu: boolean, usedMs: number): DrawingProcess {
    const before = this.processes.find((known) => known.pid === pid);
    // Several threads, or a check that comes late, must not make the limit come sooner.
    const gained = before ? Math.min(usedMs - before.usedMs, CHECK_MS) : 0;
    return { pid, isGpu, usedMs, busyMs: before && gained >= IDLE_MS ? before.busyMs + gained : 0 };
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

/** Whether a signal or a debugger has stopped the process. */
function isStopped(pid: number): boolean {
  try {
    return /^State:\s+t/im.test(readFileSync(`/proc/${pid}/status`, "utf8"));
  } catch {
    return false;
  }
}
