import { setTimeout as sleep } from "node:timers/promises";
import type { Emit } from "../bridge/contract";
import { CodedError, Refusal } from "../common/codedError";
import type { Translate } from "../common/i18n/catalogue";
import { translate } from "../common/i18n/translate";
import type { Account } from "../common/records/accounts";
import type { MessageSummary } from "../common/records/messages";
import type { AppSettings } from "../common/records/settings";
import type { AcceptedDelivery, SendRejection, SyncStatus } from "../common/records/sync";
import type { TrackedMessage, TrackedRecipient } from "../common/records/tracking";
import type { AppLock } from "../core/lock/appLock";
import type { MailDb } from "../core/mailDb";
import type { MailReader } from "../core/mime/parse";
import type { SecretStore } from "../core/secrets/secretStore";
import type { SecurityService } from "../core/secure/securityService";
import type { AttachmentVault } from "../core/vault/attachmentVault";
import type { Desktop, MainWindow, PageDelay, PageLoss } from "../desktop/desktop";
import type { OAuthClients } from "../providers/imap/oauthProviders";
import type { AccountSyncWorker } from "../providers/imap/worker/accountSyncWorker";
import type { CategoryChange } from "../providers/imap/worker/workerContext";
import type { SortTuning } from "./arrivals/sorting";
import { Notifier } from "./notifier";
import { UndoStack } from "./undoStack";

/** The engine's dependencies, besides the store, the secrets, its folder and `emit`. */
export interface EngineDeps {
  vault: AttachmentVault;
  security: SecurityService;
  /** Parses raw messages; without it that happens on this thread. */
  readMail?: MailReader;
  desktop: Desktop;
  lock: AppLock;
  /** The program's window, as long as there is one. */
  window: () => MainWindow | null;
  /** Brings the window forward, and opens the message if there is one. */
  showWindow: (messageId?: string) => void;
  appVersion: string;
  /** The program runs from its source. */
  development?: boolean;
  telemetry?: TelemetrySink;
  oauthClients?: OAuthClients;
  /** Turns off translucent window backgrounds. */
  noTranslucency?: boolean;
  canStartAtLogin?: boolean;
  /** A test run that is hidden from the user: nothing appears on the screen, and no other program is opened. */
  automated?: boolean;
  /** A test is driving the program, hidden or not: no dialog may open automatically, and no update may restart it. */
  isTestDriven?: boolean;
  /** The fixed answer to save dialogs in automated runs. */
  testSavePath?: string | null;
  log?: DiagnosticLog;
  /** Without this, none of the maker's services is contacted. */
  makerServices?: MakerServices;
  /** Quits the program. At the very end it calls `onExit` with the arguments that the program was started with. */
  quit?: (onExit: (args: string[]) => void) => void;
  testOverrides?: TestOverrides;
}

interface TelemetrySink {
  readonly isConfigured: boolean;
  /** Counts one use of a feature. */
  track(feature: string): void;
  reportWindowError(error: { message?: string; stack?: string }): void;
}

interface DiagnosticLog {
  /** The newest lines, oldest first. */
  tail(count: number): string[];
  info(tag: string, message: string): void;
  warn(tag: string, message: string): void;
}

/** The maker's services that the program uses to maintain itself, with overrides for automated runs. */
export interface MakerServices {
  updates: {
    feedUrl: string;
    /** The user has set this feed explicitly. */
    isCustomFeed: boolean;
    /** A public key in place of the maker's. */
    keyFile?: string | undefined;
    pollMs?: number | undefined;
    remindMs?: number | undefined;
    testInstallLog?: string | undefined;
  };
  /** The public board of feature requests. */
  featureBoardUrl: string;
  reportRetryMs?: number | undefined;
}

/** Shorter times and other endpoints for automated runs. */
export interface TestOverrides {
  /** How often an inbox is polled while its server can't push new mail. */
  fallbackPollMs?: number;
  /** How often the connection that pushes new mail is tested. */
  pushHeartbeatMs?: number;
  /** How long a copied sign-in code stays on the clipboard. */
  clipboardClearMs?: number;
  /** A file that every notification is written to. */
  notifyLog?: string;
  sorting?: SortTuning;
  autoDelete?: { delayMs?: number; ageDays?: number; log?: string };
  /** Stores every account's filters on this server. */
  sieve?: { host: string; port: number; security: "tls" | "starttls" | "none" };
  /** Makes stored mail look like that of an earlier version, with no inbox tab and no phishing verdict. */
  resetCategoriesAndRisk?: boolean;
  /** Shows the introduction, or "What's new", even in a test. */
  showIntro?: boolean;
  showWhatsNew?: boolean;
  /** The last version whose "What's new" counts as seen in a test. */
  whatsNewSeen?: string | undefined;
}

/**
 * The part of a feature that lives as long as the program: it has timers of its own, or reacts to what happens.
 * Services are called in the order in which `main/features.ts` lists their features.
 */
export interface EngineService {
  start?(): void;
  stop?(): void | Promise<void>;
  /** The computer woke up or the network is back: connections may have died unnoticed. */
  wake?(): void;
  onSettingsChanged?(after: AppSettings, before: AppSettings): void;
  onLockChanged?(locked: boolean): void;
  /** The main window was shown or hidden. */
  onWindowShown?(isShown: boolean): void;
  /** The page hung or crashed, and is being replaced. */
  onPageLost?(loss: PageLoss): void;
  /** The page was held up for seconds, and answers again. */
  onPageDelayed?(delay: PageDelay): void;
  /** A service has reported the newest versions of the program. */
  onVersionsPublished?(version: string, beta?: string): void;
  /** Called every 30 seconds while the program runs. */
  tick?(): void | Promise<void>;
  /** Called at the start, and then once a day. */
  deleteUnusedFiles?(): Promise<void>;
  onAccountAdded?(account: Account): void;
  /** The account is being removed. Its password can be read only during this call, and its folders no longer. */
  onAccountRemoving?(account: Account): void;
  /** The account's mail has already been deleted. */
  onAccountRemoved?(accountId: string): void;
  /** New inbox mail, before the list shows it. Returns the mail that the next services get. */
  onInboxArrivals?(accountId: string, messages: MessageSummary[]): Promise<MessageSummary[]>;
  /** New mail that is still unread and in the inbox after all services have seen it: time to announce it. */
  onNewMail?(accountId: string, messages: MessageSummary[]): void | Promise<void>;
  /** Another device has deleted these copies of drafts from the server, or sent them. */
  onDraftCopiesDeleted?(accountId: string, copies: MessageSummary[]): void;
  /** Mail moved to another tab when its body arrived. */
  onTabsReassigned?(accountId: string, changes: CategoryChange[]): void;
  onReadStatusChanged?(tracked: TrackedMessage, recipient: TrackedRecipient): void;
  /** The server has accepted a message, for all its recipients or for one of them. */
  onSent?(accountId: string, delivery: AcceptedDelivery): void;
  /** The server has refused a message, for some or all of its recipients. */
  onSendRejected?(accountId: string, rejection: SendRejection): void;
}

/** The calls that don't return anything. */
type ServiceEvent = Exclude<keyof EngineService, "onInboxArrivals" | "stop">;

/** The state and helpers that all features of the engine share. */
export class EngineContext {
  readonly undo = new UndoStack();
  readonly workers = new Map<string, AccountSyncWorker>();
  readonly syncStatuses = new Map<string, SyncStatus>();
  readonly services: EngineService[] = [];
  readonly notifier: Notifier;
  private deferredFolders: Map<string, string> | null = null;
  /** The latest outbox replay that a local change started, by account. */
  private readonly replays = new Map<string, Promise<void>>();

  constructor(
    readonly store: MailDb,
    readonly secrets: SecretStore,
    readonly paths: { attachmentsDir: string; userData: string },
    readonly emit: Emit,
    readonly deps: EngineDeps,
  ) {
    const events = {
      onOpen: (messageId?: string) => deps.showWindow(messageId),
      onOpenDraft: (draftId: string) => emit("draft:open", { draftId }),
    };
    this.notifier = new Notifier(deps.desktop.notifications, events, deps.testOverrides?.notifyLog);
  }

  /** A text in the user's language. */
  readonly translate: Translate = (key, ...values) =>
    translate(this.store.getSettings().locale, key, ...values);

  /** Asks where to save a file; null if the user cancels. */
  async chooseSavePath(options: Parameters<Desktop["dialogs"]["chooseSavePath"]>[0]): Promise<string | null> {
    const path = await this.deps.desktop.dialogs.chooseSavePath(options);
    // The dialog stays open when the app locks, so anyone passing by could have answered it.
    if (path && this.deps.lock.isLocked()) throw new Refusal("locked");
    return path;
  }

  /** Calls every service that has this method; if one fails, the others are still called. */
  notifyServices<N extends ServiceEvent>(notice: N, ...args: Parameters<Required<EngineService>[N]>): void {
    for (const service of this.services) {
      const listener = service[notice] as ((...args: unknown[]) => unknown) | undefined;
      if (listener) inBackground(async () => listener.apply(service, args));
    }
  }

  /** Throws if the account has been removed. */
  account(id: string): Account {
    const account = this.store.getAccount(id);
    if (!account) throw new CodedError("account-gone", "Account not found");
    return account;
  }

  /** Throws if the message is gone. */
  message(id: string): MessageSummary {
    const message = this.store.getMessage(id);
    if (!message) throw new CodedError("message-gone", "Message not found");
    return message;
  }

  /** The running worker of an account; throws when there is none. */
  worker(accountId: string): AccountSyncWorker {
    const worker = this.workers.get(accountId);
    if (!worker) throw new Error("Account is not running");
    return worker;
  }

  /** After a local change: lets the server catch up. Without a worker the change waits in the outbox. */
  kick(accountId: string): void {
    const worker = this.workers.get(accountId);
    const replay = worker?.replayOutbox();
    // A long job gets the same replay back at every step.
    if (!replay || this.replays.get(accountId) === replay) return;
    this.replays.set(accountId, replay);
    inBackground(async () => {
      await replay;
      if (this.workers.get(accountId) === worker) this.refreshStatus(accountId);
    });
  }

  /** Updates the number of changes that wait for the account's server. */
  refreshStatus(accountId: string): void {
    const before = this.syncStatuses.get(accountId) ?? { syncing: false, error: null };
    this.setSyncStatus(accountId, { ...before, pending: this.store.countOutbox(accountId) });
  }

  setSyncStatus(accountId: string, report: Omit<SyncStatus, "lastSyncAt" | "unsent">): void {
    const lastSyncAt = this.store.getAccount(accountId)?.lastSyncAt ?? null;
    const status = { ...report, unsent: this.store.hasUnsentMail(accountId), lastSyncAt };
    this.syncStatuses.set(accountId, status);
    this.emit("sync:status", { accountId, status });
  }

  /**
   * For long jobs with many steps, where counting and redrawing a large folder after each step would take longer
   * than the steps. Records each changed folder with its account in `changed`; the caller announces them.
   */
  deferFolderEvents<T>(changed: Map<string, string>, work: () => T): T {
    this.deferredFolders = changed;
    try {
      return work();
    } finally {
      this.deferredFolders = null;
    }
  }

  /** Recounts a folder whose mail has changed here, and tells the window. */
  announceFolderChange(accountId: string, folderId: string): void {
    if (this.deferredFolders) {
      this.deferredFolders.set(folderId, accountId);
      return;
    }
    this.store.recountFolder(folderId);
    this.emit("messages:changed", { accountId, folderId });
  }
}

/** Runs work without waiting for it, and logs any failure. */
export function inBackground(work: () => Promise<unknown>): void {
  const run = work()
    .catch((error) => console.error("[main]", error))
    .finally(() => running.delete(run));
  running.add(run);
}

const running = new Set<Promise<unknown>>();

/** Resolves when no background work is left, or after the time limit. */
export async function whenBackgroundIdle(timeoutMs: number): Promise<void> {
  const end = performance.now() + timeoutMs;
  for (let left = timeoutMs; running.size > 0 && left > 0; left = end - performance.now()) {
    await Promise.race([Promise.all(running), sleep(left)]);
  }
}
