import type {
  Desktop,
  DesktopSignals,
  LoginItem,
  MainWindow,
  Notification,
  SecondaryWindow,
  SignInOptions,
  SignInResult,
  Tray,
  TrayItem,
  ViewerOptions,
  WindowOptions,
  WindowSignals,
} from "./desktop";
import { PrivateClipboard } from "./privateClipboard";
import { Signals } from "./signals";
import { forkWorker } from "./worker";

/** A machine that exists in memory only: tests read what was asked of it and play what happens to it. */
export class MemoryDesktop implements Desktop {
  readonly locale = "en-US";
  readonly signals = new Signals<DesktopSignals>();
  readonly clipboard = new PrivateClipboard();
  readonly shownNotifications: Notification[] = [];
  readonly messages: string[] = [];
  readonly openedAddresses: string[] = [];
  readonly openedPaths: string[] = [];
  readonly loginItems: LoginItem[] = [];
  readonly words: string[] = [];
  readonly viewers: (ViewerOptions & { window: SecondaryWindow })[] = [];
  window: MemoryWindow | null = null;
  tray: MemoryTray | null = null;
  idle = 0;
  online = true;
  protection = true;
  registry = "";
  personIsRecognised: boolean | null = null;
  /** What the person chooses in the next dialogs. */
  chosenFiles: string[] = [];
  signIn: (options: SignInOptions) => SignInResult = () => ({ ok: false, error: "cancelled" });

  readonly secrets = {
    available: () => this.protection,
    encrypt: (text: string) => Buffer.from(text, "utf8").map((byte) => byte ^ 0xff),
    decrypt: (bytes: Uint8Array) =>
      new TextDecoder("utf-8", { fatal: true }).decode(bytes.map((byte) => byte ^ 0xff)),
  };
  readonly dialogs = {
    openFiles: async () => this.chosenFiles,
    saveFile: async () => this.chosenFiles[0] ?? null,
    error: async (title: string, text: string) => void this.messages.push(`${title}: ${text}`),
    message: async ({ title, message }: { title: string; message: string }) =>
      void this.messages.push(`${title}: ${message}`),
  };
  readonly notifications = {
    available: () => true,
    show: (notification: Notification) => {
      this.shownNotifications.push(notification);
      return { close: () => notification.onClose?.() };
    },
  };
  readonly theme: Desktop["theme"] = { systemDark: false, source: "system" };
  readonly spelling = {
    available: () => ["en-US", "en-GB"],
    setLanguages: () => {},
    addWord: (word: string) => void this.words.push(word),
  };
  readonly personCheck = {
    available: async () => this.personIsRecognised !== null,
    ask: async () => this.personIsRecognised === true,
  };

  claimInstance = async () => true;
  createWindow = (options: WindowOptions) => {
    this.window = new MemoryWindow(options);
    return this.window;
  };
  openViewer = (options: ViewerOptions) => {
    const window = new MemorySecondaryWindow();
    this.viewers.push({ ...options, window });
    return window;
  };
  openSignIn = async (options: SignInOptions) => this.signIn(options);
  clearPartition = async () => {};
  createTray = () => {
    this.tray = new MemoryTray();
    return this.tray;
  };
  openAddress = (address: string) => void this.openedAddresses.push(address);
  openPath = async (path: string) => {
    this.openedPaths.push(path);
    return "";
  };
  setLoginItem = (item: LoginItem) => void this.loginItems.push(item);
  on: Desktop["on"] = (signal, listener) => this.signals.on(signal, listener);
  idleSeconds = () => this.idle;
  isOnline = () => this.online;
  graphics = async () => [];
  fork = forkWorker;
  queryRegistry = async () => this.registry;
  close = async () => this.window?.close();
}

export class MemoryWindow implements MainWindow {
  readonly signals = new Signals<WindowSignals>();
  readonly edits: string[] = [];
  readonly sent: string[] = [];
  destroyed = false;
  visible = false;
  focused = false;
  minimized = false;
  background: string;
  /** Sends a text as the page would. */
  fromPage: (text: string) => void = () => {};
  private hold: () => boolean = () => false;

  readonly port = {
    send: async (texts: readonly string[]) => void this.sent.push(...texts),
    onText: (listener: (text: string) => void) => {
      this.fromPage = listener;
      return () => {
        this.fromPage = () => {};
      };
    },
    pathOfFile: async () => "",
  };

  constructor(options: WindowOptions) {
    this.background = options.background;
  }

  on: MainWindow["on"] = (signal, listener) => this.signals.on(signal, listener);
  onCloseRequest(hold: () => boolean): void {
    this.hold = hold;
  }

  /** The person closes the window. */
  requestClose(): void {
    if (!this.hold()) this.close();
  }

  show(): void {
    const signal = this.minimized ? "restore" : this.visible ? null : "show";
    this.visible = this.focused = true;
    this.minimized = false;
    if (signal) this.signals.emit(signal);
  }
  hide(): void {
    this.visible = this.focused = false;
    this.signals.emit("hide");
  }
  minimize(): void {
    this.visible = this.focused = false;
    this.minimized = true;
    this.signals.emit("minimize");
  }
  close(): void {
    if (this.destroyed) return;
    this.destroyed = true;
    this.visible = this.focused = false;
    this.signals.emit("closed");
  }

  setBackground(colour: string): void {
    this.background = colour;
  }
  capture = async () => null;
  onEditableClick = () => () => {};
  replaceMisspelling = (word: string) => void this.edits.push(word);
  edit = (action: string) => void this.edits.push(action);
}

class MemorySecondaryWindow implements SecondaryWindow {
  destroyed = false;
  timesFocused = 0;
  visible = true;
  private readonly listeners = new Set<() => void>();

  focus(): void {
    this.timesFocused++;
    this.visible = true;
  }
  hide(): void {
    this.visible = false;
  }
  close(): void {
    this.destroyed = true;
    for (const listener of this.listeners) listener();
  }
  onClosed(listener: () => void) {
    this.listeners.add(listener);
    return () => void this.listeners.delete(listener);
  }
}

export class MemoryTray implements Tray {
  shown = true;
  tooltip = "";
  menu: readonly (TrayItem | "separator")[] = [];

  setTooltip(text: string): void {
    this.tooltip = text;
  }
  setMenu(items: readonly (TrayItem | "separator")[]): void {
    this.menu = items;
  }
  destroy(): void {
    this.shown = false;
  }
}
