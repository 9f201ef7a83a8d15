import type { EditingAction, EditingMenuInfo } from "../common/records/shell";
import type { DrawingNote } from "../common/records/suspects";

/**
 * The services that the program needs from the machine. `linux/` provides them with an installed browser, X11 and
 * D-Bus. A service that the machine lacks reports "not available" and never throws.
 */
export interface Desktop {
  readonly stringProtector: StringProtector;
  readonly clipboard: Clipboard;
  readonly dialogs: Dialogs;
  readonly notifications: Notifications;
  readonly theme: Theme;
  readonly spelling: Spelling;
  readonly installer: Installer;
  readonly extras: SystemExtras;
  /** The language the user's session runs in, such as "th-TH". */
  readonly locale: string;

  createWindow(options: WindowOptions): MainWindow;
  openPdfViewer(options: ViewerOptions): SecondaryWindow;
  openSignIn(options: SignInOptions): Promise<SignInResult>;
  /** Deletes all cookies that sign-in windows stored under this name, and closes any such window. */
  clearPartition(partition: string): Promise<void>;

  /** Whether this machine has a system tray. */
  hasTray(): Promise<boolean>;
  createTray(options: TrayOptions): Tray;

  openUrl(address: string): void;
  /** Resolves to an error text, or "" when the system opened the file or folder. */
  openPath(path: string): Promise<string>;
  setLoginItem(item: LoginItem): void;

  on<K extends keyof DesktopEvents>(signal: K, listener: DesktopEvents[K]): Unsubscribe;
  idleSeconds(): number;
  isOnline(): boolean;
  /** If the lid is closed within this time, the computer sleeps only at its end. */
  delayLidSleep(ms: number): void;
  /** The graphics card that the window is drawn with; null while there is no window. */
  graphicsCard(): Promise<GraphicsCard | null>;
  /** The browser that draws the window, such as "Chrome 156.0.8078.73"; "" while there is none. */
  browserVersion(): Promise<string>;
  fork(script: string, options: ForkOptions): WorkerProcess;

  /** Resolves when all windows are gone. Notifications still work. */
  closeWindows(): Promise<void>;
  /** Closes all windows and the tray, and leaves nothing running. */
  close(): Promise<void>;
}

export type Unsubscribe = () => void;

export interface DesktopEvents {
  suspend: () => void;
  resume: () => void;
  /** The computer's screen was locked. This isn't the app lock. */
  lock: () => void;
  unlock: () => void;
  /** The user signs out or the computer shuts down. */
  sessionEnd: () => void;
  allWindowsClosed: () => void;
}

/** Synchronous, and usable before there is a window. */
export interface StringProtector {
  available(): boolean;
  encrypt(text: string): Uint8Array;
  /** Throws if the bytes can't be decrypted. */
  decrypt(bytes: Uint8Array): string;
}

export interface Clipboard {
  write(text: string): void;
  read(): Promise<string>;
  clear(): void;
}

export interface WindowOptions {
  width: number;
  height: number;
  minWidth: number;
  minHeight: number;
  background: string;
}

export interface WindowEvents {
  /** The page has been drawn: the window can be shown without a flash. */
  ready: () => void;
  show: () => void;
  hide: () => void;
  minimize: () => void;
  restore: () => void;
  /** The page hung or crashed and is being replaced. */
  pageLost: (loss: PageLoss) => void;
  /** The page was held up for seconds, and answers again. */
  pageDelayed: (delay: PageDelay) => void;
  /** The user has right-clicked in an editable field of the page. */
  editableRightClick: (click: EditingMenuInfo) => void;
  closed: () => void;
}

/** The kind of work that a hung page is stuck in. */
export type HangCause = "script" | "layout" | "painting";

export interface PageLoss {
  /** "killed" means terminated from outside, which includes the whole browser exiting. */
  cause: HangCause | "crash" | "killed";
  /** What the page was drawing, as it last reported through `nuveloNote`. */
  note: DrawingNote | null;
}

export interface PageDelay {
  /** What the page was drawing when it stopped answering. */
  note: DrawingNote | null;
  /** The processor time that went into it, as far as it was measured. */
  busyMs: number;
}

export interface MainWindow {
  readonly port: PagePort;
  readonly destroyed: boolean;
  readonly visible: boolean;
  readonly focused: boolean;
  readonly minimized: boolean;
  /** Why it closed unexpectedly, as reported by the browser; "" when unknown. */
  readonly failure: string;
  on<K extends keyof WindowEvents>(signal: K, listener: WindowEvents[K]): Unsubscribe;
  /** Called when the user tries to close the window; true keeps it open. Replaces any earlier handler. */
  onCloseRequest(keepOpen: () => boolean): void;
  /** Shows the window, and brings it to the front. */
  show(): void;
  hide(): void;
  /** Closes for good, without a close request. */
  close(): void;
  setBackground(colour: string): void;
  /** Sets the page's time zone, such as "Asia/Bangkok". */
  setTimeZone(name: string): Promise<void>;
  /** While this is on, a page that doesn't answer is covered with the background colour. */
  coverWhenUnresponsive(isOn: boolean): void;
  capture(): Promise<PageScreenshot | null>;
  replaceMisspelling(word: string): void;
  edit(action: EditingAction): void;
}

/**
 * The connection between core and page: ordered texts in both directions, which the bridge turns into requests and
 * events. Only the page itself can reach it; frames and other windows can't.
 */
export interface PagePort {
  /** Resolves when the page has received the texts; rejects when the page is gone. */
  send(texts: readonly string[]): Promise<void>;
  onText(listener: (text: string) => void): Unsubscribe;
  /** The path of the file that the page holds under this number; "" if the file isn't on disk. */
  pathOfFile(fileNumber: number): Promise<string>;
  /** Returns a secret address at which the page can fetch a file once, which is several times as fast as a text. */
  offerFile?(content: Uint8Array): string;
}

export interface PageScreenshot {
  readonly width: number;
  readonly height: number;
  /** Quality (0 to 100) is for JPEG; a smaller width scales the height with it. */
  encode(
    type: "image/png" | "image/jpeg",
    options?: { quality?: number; width?: number },
  ): Promise<EncodedPicture>;
}

export interface EncodedPicture {
  bytes: Uint8Array;
  width: number;
  height: number;
}

export interface Spelling {
  availableLanguages(): readonly string[];
  setLanguages(languages: readonly string[]): void;
  addWord(word: string): void;
}

/** Features that only some systems offer. */
export interface SystemExtras {
  /** Whether windows can be translucent. */
  readonly hasTranslucentWindows: boolean;
  /** Whether the user has switched such effects off. */
  isTransparencyOff(): Promise<boolean>;
  /** Whether the system has muted notifications: all of them, or only this program's. */
  readNotificationSwitches(): Promise<{ allOff: boolean; appOff: boolean }>;
  /** The address that opens the system's settings for notifications. */
  readonly notificationSettingsUrl: string | null;
  readonly userCheck: UserCheck | null;
}

/** The system's own way to verify the user's identity. */
export interface UserCheck {
  available(): Promise<boolean>;
  verify(): Promise<boolean>;
}

export interface Theme {
  /** Whether the system prefers dark colours. */
  readonly systemDark: boolean;
  /** The colour scheme that the page gets. */
  source: "system" | "light" | "dark";
}

/** Replaces the program with another version. */
export interface Installer {
  /** Unpacks and builds a package while the program runs. Rejects if it isn't a package of that version. */
  prepare(packagePath: string, version: string, signal: AbortSignal): Promise<void>;
  /** Makes this prepared version the one that starts from now on; false if it hasn't been prepared. */
  install(version: string): boolean;
  /** Starts the installed update, or this version again if there is none. Call it last before exiting. */
  restartProgram(args: readonly string[]): void;
  /** The command that starts the newest working version. It stays valid as updates come and go. */
  loginCommand(): string[];
  /** Call once the running version has shown its window. If it is the update, its predecessor is deleted. */
  confirmStarted(version: string): Promise<void>;
}

export interface SecondaryWindow {
  readonly destroyed: boolean;
  /** Also brings a hidden window back. */
  focus(): void;
  hide(): void;
  close(): void;
  onClosed(listener: () => void): Unsubscribe;
}

/** A window that shows one local PDF file and can reach nothing else. */
export interface ViewerOptions {
  path: string;
  title: string;
  width: number;
  height: number;
  background: string;
}

export interface SignInOptions {
  url: string;
  /** The window closes when it is redirected to this address; query and fragment are not compared. */
  redirectUrl: string;
  titlePrefix: string;
  partition: string;
  timeoutMs: number;
  width: number;
  height: number;
  /** Shows the window only when a page has loaded without reaching the redirect. */
  showWhenNeeded?: boolean;
}

export type SignInResult =
  { ok: true; url: string } | { ok: false; error: "timeout" | "load-failed" | "cancelled" };

export interface FileFilter {
  name: string;
  /** Without the dot. */
  extensions: readonly string[];
}

/** Dialogs belong to the main window when there is one. Cancelled: an empty list or null. */
export interface Dialogs {
  /** The default title is the first filter's name. */
  chooseFiles(options?: {
    title?: string;
    multiple?: boolean;
    filters?: readonly FileFilter[];
  }): Promise<string[]>;
  chooseFolder(options: { title: string }): Promise<string | null>;
  /** The default title is the file's name. */
  chooseSavePath(options: {
    name: string;
    title?: string;
    filters?: readonly FileFilter[];
  }): Promise<string | null>;
  /** Resolves when the user has closed the dialog. Works without any of our windows. */
  showError(title: string, text: string): Promise<void>;
  showMessage(options: { title: string; message: string; detail?: string }): Promise<void>;
}

export interface Notifications {
  /** Whether the machine shows notifications at all. */
  available(): boolean;
  show(notification: Notification): ShownNotification;
}

export interface Notification {
  title: string;
  body: string;
  silent?: boolean;
  /** A button beside the text, where the machine supports one. Pressing it counts as a click. */
  action?: string;
  onClick?: () => void;
  onClose?: () => void;
  onFail?: () => void;
}

export interface ShownNotification {
  close(): void;
}

export interface TrayItem {
  label: string;
  onClick: () => void;
}

export interface TrayOptions {
  tooltip: string;
  onClick: () => void;
}

export interface Tray {
  /** Whether the icon is visible right now. Without it, the user couldn't get a hidden window back. */
  readonly shown: boolean;
  setTooltip(text: string): void;
  setMenu(items: readonly (TrayItem | "separator")[]): void;
  destroy(): void;
}

/** The entry that starts the program when the user signs in to the computer. */
export interface LoginItem {
  name: string;
  enabled: boolean;
  command: readonly string[];
}

export interface GraphicsCard {
  /** Maker and card, or at least the driver; "" when nothing is known. */
  name: string;
  /** The PCI vendor ID; null when unknown. */
  vendorId: number | null;
}

export interface ForkOptions {
  name: string;
  /** Whether the worker's output goes to ours; otherwise it is discarded. */
  output: boolean;
  env?: Record<string, string>;
}

export interface WorkerProcess {
  readonly pid: number | undefined;
  post(message: unknown): void;
  onMessage(listener: (message: unknown) => void): Unsubscribe;
  onExit(listener: (code: number) => void): Unsubscribe;
  kill(): void;
}

export interface Pixels {
  width: number;
  height: number;
  /** Four bytes per pixel: alpha, red, green, blue. */
  argb: Buffer;
}

/** The start-up options of the desktop layer. */
export interface DesktopOptions {
  name: string;
  /** Identifies the program to the desktop: window class, tray and notification entries. */
  id: string;
  userData: string;
  /** Folder for the dumps of crashed windows. */
  crashDumps: string;
  /** Folder of the built page. */
  pageFolder: string;
  /** The program's icon, with its PNG file for services that load it themselves. */
  icon: Pixels & { file: string };
  /** Folder of the dictionaries that the browser uses to underline misspelt words. */
  dictionaries?: string;
  /** The script that asks Windows Hello; without it there is no such check. */
  helloScript?: string;
  /** The script that `raiseInKde` runs in KDE's window manager. */
  raiseScript?: string;
  /** The built `linux/spellingThread.ts`. */
  spellingThread: string;
  /** Handles the page's requests other than for its own files and web pictures, such as plug-in files. */
  handleRequest?: (request: PageRequest) => Promise<PageResponse | null>;
  /** Loads pictures from the web; without it the page gets none. */
  fetchRemote?: RemoteFetch;
  /** An automated run keeps windows off the screen and leaves the tray, clipboard, notifications and login alone. */
  automated?: boolean;
  /** A page that hangs isn't replaced. */
  noWatchdog?: boolean;
  /** Opens the browser's debugging port, for automated runs. */
  debuggingPort?: number;
  /** The browser that draws the windows; without it the first one found on the PATH. */
  browser?: string;
}

export interface PageRequest {
  url: string;
  method: string;
  /** The resource type, such as "Image", "Document" or "Fetch". */
  resourceType: string;
  /** The address that the requesting frame was opened with, where it is known. */
  frame?: string;
}

export interface PageResponse {
  status: number;
  headers: Record<string, string>;
  body: Uint8Array;
}

/** A GET request that follows redirects, but never into this computer or its local network. */
export type RemoteFetch = (
  url: string,
  options: { headers: Record<string, string>; signal: AbortSignal },
) => Promise<Response>;
