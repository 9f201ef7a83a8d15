import type { DrawingNote } from "../../common/records/drawing";
import type { EditingAction, EditingMenuInfo } from "../../common/records/shell";
import { Signals } from "../../common/signals";
import type {
  GraphicsDevice,
  MainWindow,
  PageLoss,
  PagePicture,
  PagePort,
  Unsubscribe,
  WindowOptions,
  WindowSignals,
} from "../desktop";
import type { Browser } from "./browser";
import type { DevToolsSession } from "./devtools";
import { graphicsDevices } from "./graphics";
import { FRAME_SCRIPTS, PAGE_SCRIPT, WINDOW_BINDING } from "./pageScripts";
import { PAGE_ORIGIN, type PageServer } from "./pageServer";
import { attachPage, type PageWindowHost, paintBackground, refuseNewWindows } from "./pageWindow";
import { takePicture } from "./picture";
import { DevToolsPort } from "./port";
import { type Answerer, answerRequests } from "./requests";
import { Watchdog } from "./watchdog";
import { WindowFrame } from "./windowFrame";

interface MainWindowHost extends PageWindowHost {
  startBrowser: () => Browser;
  answer: Answerer;
  pageServer: PageServer;
  noWatchdog: boolean;
  colourScheme: () => "light" | "dark";
  /** Suggestions for a misspelt word; null for a correct one. */
  suggest: (word: string) => Promise<string[] | null>;
}

const COMMANDS: Record<EditingAction, string> = {
  cut: "Cut",
  copy: "Copy",
  paste: "Paste",
  pasteAndMatchStyle: "PasteAndMatchStyle",
  selectAll: "SelectAll",
  undo: "Undo",
  redo: "Redo",
};

/** A browser that crashes again this soon would keep crashing. */
const CRASH_LOOP_MS = 5000;
/** A page that crashes as it loads must not keep the machine busy. */
const RELOAD_PAUSE_MS = 2000;
/** The browser raises its window after a page dialog. It has finished doing so after this time. */
const TO_FRONT_MS = 400;

/** The program's window: a browser of its own that shows the page and nothing else. */
export class BrowserWindow implements MainWindow {
  destroyed = false;
  failure = "";
  private readonly signals = new Signals<
    WindowSignals & { editableClick: (click: EditingMenuInfo) => void }
  >();
  private readonly pagePort: DevToolsPort;
  private browser: Browser | null = null;
  private frame: WindowFrame | null = null;
  private session: DevToolsSession | null = null;
  private background: string;
  private wantsShown = false;
  private closing = false;
  private broughtBackAt = 0;
  private navigatingTo: string | null = null;
  private isAsked = false;
  private secondTry: NodeJS.Timeout | undefined;
  private watchdog: Watchdog | null = null;
  private note: DrawingNote | null = null;
  private hang: PageLoss | null = null;
  private reloadedAt = 0;
  private isSilent = false;
  private coversSilence = false;
  private uncover: (() => void) | null = null;
  private holdClose: () => boolean = () => false;

  constructor(
    private readonly host: MainWindowHost,
    private readonly options: WindowOptions,
  ) {
    this.background = options.background;
    const { pageServer } = host;
    // Another server may be answering under our address: that is not our page.
    this.pagePort = new DevToolsPort(() => pageServer.isReached || pageServer.isBypassed);
    this.pagePort.addBinding(WINDOW_BINDING, (text) => void this.hear(JSON.parse(text)));
    this.pagePort.addBinding("nuveloNote", (note) => {
      this.note = JSON.parse(note);
    });
    this.pagePort.onTraffic = () => this.watchdog?.wake();
    this.start();
  }

  get port(): PagePort {
    return this.pagePort;
  }
  get visible(): boolean {
    return this.frame?.state === "shown";
  }
  get minimized(): boolean {
    return this.frame?.state === "minimized";
  }
  get focused(): boolean {
    return this.visible && this.frame!.focused;
  }

  on<K extends keyof WindowSignals>(signal: K, listener: WindowSignals[K]): Unsubscribe {
    return this.signals.on(signal, listener as never);
  }

  onCloseRequest(hold: () => boolean): void {
    this.holdClose = hold;
  }

  show(): void {
    this.wantsShown = true;
    clearTimeout(this.secondTry);
    this.frame?.show();
  }

  hide(): void {
    this.wantsShown = false;
    this.frame?.hide();
  }

  minimize(): void {
    this.frame?.minimize();
    if (this.isAsked) this.secondTry = setTimeout(() => this.frame?.minimize(), TO_FRONT_MS);
  }

  close(): void {
    this.closing = true;
    // Close the page rather than the browser, so that it can still hand over unsaved work.
    if (this.session) this.session.send("Page.close").catch(() => {});
    else if (this.browser) this.browser.tools.browser.send("Browser.close").catch(() => {});
    else this.finish();
  }

  setBackground(colour: string): void {
    this.background = colour;
    void this.paintBackground();
  }

  coverWhenSilent(isOn: boolean): void {
    this.coversSilence = isOn;
    this.updateCover();
  }

  capture(): Promise<PagePicture | null> {
    return takePicture(this.session);
  }

  get windowId(): number | null {
    return this.frame?.windowId ?? null;
  }

  async graphics(): Promise<GraphicsDevice[]> {
    const info = await this.browser?.tools.browser.send("SystemInfo.getInfo").catch(() => null);
    return graphicsDevices(info?.gpu.devices ?? []);
  }

  async browserVersion(): Promise<string> {
    const version = await this.browser?.tools.browser.send("Browser.getVersion").catch(() => null);
    return version?.product.replace("/", " ") ?? "";
  }

  onEditableClick(listener: (click: EditingMenuInfo) => void): Unsubscribe {
    return this.signals.on("editableClick", listener);
  }

  replaceMisspelling(word: string): void {
    this.pagePort.call("function (word) { nuveloReplaceWord(word) }", [word]).catch(() => {});
  }

  edit(action: EditingAction): void {
    const commands = [COMMANDS[action]];
    this.session?.send("Input.dispatchKeyEvent", { type: "rawKeyDown", commands }).catch(() => {});
  }

  private start(): void {
    const { minWidth, minHeight } = this.options;
    const frame = new WindowFrame(this.host.display, {
      pid: () => this.browser?.process.pid,
      minimum: { width: minWidth, height: minHeight },
      icon: this.host.icon,
      automated: this.host.automated,
    });
    this.frame = frame;
    for (const signal of ["show", "hide", "minimize", "restore", "focus", "blur"] as const) {
      frame.signals.on(signal, () => this.signals.emit(signal));
    }
    const browser = this.host.startBrowser();
    this.browser = browser;
    if (this.wantsShown) frame.show();
    void browser.ended.then((code) => this.ended(browser, code));
    this.loadPage(browser).catch((error) => {
      if (!this.destroyed) console.error("[desktop] the page does not load:", error);
    });
  }

  private async loadPage(browser: Browser): Promise<void> {
    const { tools } = browser;
    const { session, targetId } = await attachPage(tools);
    // The page hands its own links to the core. A new window comes from a plug-in, which may not open any address.
    refuseNewWindows(tools, targetId, () => {});
    this.session = session;
    const noteNavigation = ({ frameId, url }: { frameId: string; url: string }) => {
      if (frameId === targetId) this.navigatingTo = url;
    };
    session.on("Page.frameRequestedNavigation", noteNavigation);
    session.on("Page.frameStartedNavigating", noteNavigation);
    session.on("Page.frameNavigated", ({ frame }) => {
      if (frame.id === targetId) this.navigatingTo = null;
    });
    session.on("Page.javascriptDialogOpening", ({ type }) => void this.answerDialog(session, type));
    session.on("Page.lifecycleEvent", ({ frameId, name }) => {
      if (frameId === targetId && name === "load") this.loaded(session).catch(() => {});
    });
    if (!this.host.noWatchdog) this.watchForHangs(browser, session);
    tools.browser.on("Target.targetCrashed", ({ targetId: crashed, status }) => {
      if (crashed !== targetId) return;
      this.reportLoss(status === "killed" ? "killed" : "crash");
      this.replacePage(session);
    });
    // The page may have loaded already, so the following applies to both it and future pages.
    await Promise.all([
      session.send("Page.enable"),
      session.send("Page.addScriptToEvaluateOnNewDocument", { source: PAGE_SCRIPT }),
      answerRequests(tools, session, this.host.answer, FRAME_SCRIPTS),
      this.pagePort.open(session, targetId),
      this.paintBackground(),
      this.applyColourScheme(),
      this.frame?.readScale(session),
      session.send("Runtime.evaluate", { expression: PAGE_SCRIPT }),
      session.send("Page.setLifecycleEventsEnabled", { enabled: true }),
    ]);
  }

  private watchForHangs({ tools, ended }: Browser, session: DevToolsSession): void {
    const watchdog = new Watchdog(tools.browser, session, {
      note: () => this.note,
      onSilence: (isSilent) => {
        this.isSilent = isSilent;
        this.updateCover();
      },
      onHang: (cause) => {
        this.hang = { cause, note: this.note };
        watchdog.killPage();
      },
      onDelay: (delay) => this.signals.emit("pageDelayed", delay),
    });
    this.watchdog = watchdog;
    void ended.then(() => watchdog.stop());
  }

  private reportLoss(cause: PageLoss["cause"]): void {
    const loss = this.hang ?? { cause, note: this.note };
    this.hang = null;
    this.note = null;
    this.signals.emit("pageLost", loss);
  }

  private replacePage(session: DevToolsSession): void {
    const pause = Date.now() - this.reloadedAt < RELOAD_PAUSE_MS ? RELOAD_PAUSE_MS : 0;
    setTimeout(() => {
      this.reloadedAt = Date.now();
      session.send(this.closing ? "Page.close" : "Page.reload").catch(() => {});
    }, pause);
  }

  private updateCover(): void {
    const { windowId } = this;
    if (this.coversSilence && this.isSilent && windowId !== null) {
      const argb = Number.parseInt(`ff${this.background.slice(1, 7)}`, 16);
      this.uncover ??= this.host.display.cover(windowId, argb);
    } else {
      this.uncover?.();
      this.uncover = null;
    }
  }

  private async loaded(session: DevToolsSession): Promise<void> {
    if (!this.pagePort.connected) return this.bringPage(session);
    // Browsers let a page keep its window open only after a click or key press in it.
    await session.send("Runtime.evaluate", { expression: "0", userGesture: true });
    await session.send("Runtime.evaluate", {
      expression: "new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn)))",
      awaitPromise: true,
    });
    this.signals.emit("ready");
  }

  private async bringPage(session: DevToolsSession): Promise<void> {
    const { frameTree } = await session.send("Page.getFrameTree");
    const { pageServer } = this.host;
    // The window's first, empty page is already loading ours.
    if (frameTree.frame.url === "about:blank" || pageServer.isBypassed) return;
    pageServer.isBypassed = true;
    await session.send("Page.navigate", { url: `${PAGE_ORIGIN}/` });
  }

  /** The page asks before it is left, whether for another address or because its window closes. */
  private async answerDialog(session: DevToolsSession, type: string): Promise<void> {
    this.isAsked = true;
    const accept = type === "beforeunload" && this.mayLeave();
    this.isAsked = false;
    this.navigatingTo = null;
    await session.send("Page.handleJavaScriptDialog", { accept }).catch(() => {});
  }

  private mayLeave(): boolean {
    if (this.navigatingTo !== null) return this.navigatingTo.startsWith(`${PAGE_ORIGIN}/`);
    this.closing ||= !this.holdClose();
    return this.closing;
  }

  private async hear(event: { open: string } | (EditingMenuInfo & { word: string })): Promise<void> {
    if ("open" in event) {
      this.host.openAddress(event.open);
      return;
    }
    const { word, ...click } = event;
    const suggestions = word ? await this.host.suggest(word) : null;
    this.signals.emit("editableClick", {
      ...click,
      misspelledWord: suggestions ? word : "",
      suggestions: suggestions ?? [],
    });
  }

  private async paintBackground(): Promise<void> {
    if (this.session) await paintBackground(this.session, this.background);
  }

  /** Sets the page's preferred colour scheme. */
  async applyColourScheme(): Promise<void> {
    const features = [{ name: "prefers-color-scheme", value: this.host.colourScheme() }];
    await this.session?.send("Emulation.setEmulatedMedia", { features }).catch(() => {});
  }

  /** Handles the browser's exit. If it crashed, the page is reopened in a new one. */
  private ended({ errorOutput }: Browser, code: number | null): void {
    this.frame?.release();
    this.browser = this.session = null;
    const wasAsked = this.closing || code === 0;
    if (!wasAsked) this.failure = lastError(errorOutput());
    if (wasAsked || Date.now() - this.broughtBackAt < CRASH_LOOP_MS) {
      this.finish();
      return;
    }
    console.error(`[desktop] the window ended unexpectedly and is opened again. ${this.failure}`.trim());
    this.reportLoss("killed");
    this.broughtBackAt = Date.now();
    this.start();
  }

  private finish(): void {
    if (this.destroyed) return;
    this.destroyed = true;
    this.frame = null;
    this.signals.emit("closed");
  }
}

/** The browser writes "[process:thread:time:ERROR:file:line] message" among many other lines. */
function lastError(output: string): string {
  return [...output.matchAll(/^\[[^\]]*:(?:ERROR|FATAL):[^\]]*\] (.*)$/gm)].at(-1)?.[1] ?? "";
}
