import type { DrawingNote } from "../../common/records/suspects";
import type { PageDelay, PageLoss } from "../desktop";
import type { Browser } from "./browser";
import type { DevToolsSession } from "./devtools";
import { Watchdog } from "./watchdog";

/** A page that crashes as it loads must not keep the machine busy. */
const RELOAD_PAUSE_MS = 2000;

interface PageHealthOptions {
  hasWatchdog: boolean;
  /** Whether a lost page is closed instead of reloaded. */
  isClosing: () => boolean;
  onUnresponsive: (isUnresponsive: boolean) => void;
  /** The page didn't answer for some seconds, but does again. */
  onDelay: (delay: PageDelay) => void;
  onLoss: (loss: PageLoss) => void;
}

/**
 * Kills the window's page if it hangs, reloads it after a hang or a crash, and reports what it was doing. One instance
 * serves a window for as long as it lives, whichever browser draws it.
 */
export class PageHealth {
  private watchdog: Watchdog | null = null;
  private note: DrawingNote | null = null;
  /** Why the page is being killed. */
  private hang: PageLoss | null = null;
  private reloadedAt = 0;

  constructor(private readonly options: PageHealthOptions) {}

  /** The page says what it is about to draw, in case it hangs or crashes while it does. */
  setDrawingNote(note: DrawingNote): void {
    this.note = note;
  }

  /** Call when the page and the core have talked. */
  onTraffic(): void {
    this.watchdog?.wake();
  }

  watch(browser: Browser, session: DevToolsSession, pageId: string): void {
    if (this.options.hasWatchdog) this.watchForHangs(browser, session);
    browser.devTools.browserSession.on("Target.targetCrashed", ({ targetId, status }) => {
      if (targetId !== pageId) return;
      this.reportLoss(status === "killed" ? "killed" : "crash");
      this.reloadOrClosePage(session);
    });
  }

  reportLoss(cause: "crash" | "killed"): void {
    const loss = this.hang ?? { cause, note: this.note };
    this.hang = null;
    this.note = null;
    this.options.onLoss(loss);
  }

  private watchForHangs({ devTools, exitCode }: Browser, session: DevToolsSession): void {
    const watchdog = new Watchdog(devTools.browserSession, session, {
      note: () => this.note,
      onUnresponsive: this.options.onUnresponsive,
      onHang: (cause) => {
        this.hang = { cause, note: this.note };
        watchdog.killPage();
      },
      onDelay: this.options.onDelay,
    });
    this.watchdog = watchdog;
    void exitCode.then(() => watchdog.stop());
  }

  private reloadOrClosePage(session: DevToolsSession): void {
    const pause = Date.now() - this.reloadedAt < RELOAD_PAUSE_MS ? RELOAD_PAUSE_MS : 0;
    setTimeout(() => {
      this.reloadedAt = Date.now();
      session.send(this.options.isClosing() ? "Page.close" : "Page.reload").catch(() => {});
    }, pause);
  }
}
