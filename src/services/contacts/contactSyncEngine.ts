import type { Account } from "../../common/records/accounts";
import type {
  CardDavSyncState,
  ContactSyncErrorCode,
  ContactSyncRecord,
  ContactSyncState,
  ContactSyncStatus,
} from "../../common/records/contacts";
import { isSecureUrl } from "../../core/domains";
import { nowIso } from "../../core/ids";
import type { MailDb } from "../../core/mailDb";
import { contactSourceFor, SYNCED_SOURCES, type SyncedSource } from "./contactSources";
import { CardDavUnconfirmedError, errorCode } from "./failures";
import { syncCardDav } from "./syncCardDav";
import { syncCloud } from "./syncCloud";

const CONTACT_SYNC_INTERVAL_MS = 6 * 60 * 60 * 1000;
const FIRST_DELAY_MS = 45_000;
const CHECK_MS = 10 * 60_000;

const FAILED_STATES: Partial<Record<ContactSyncErrorCode, ContactSyncState>> = {
  "not-found": "unavailable",
  unconfirmed: "unavailable",
  scope: "needs-signin",
};

export interface ContactSyncDeps {
  db: MailDb;
  isOnline(): boolean;
  /** Whether users can sign in on the provider's own page. */
  oauthConfigured(source: SyncedSource): boolean;
  accessToken(account: Account, source: SyncedSource): Promise<string>;
  password(account: Account): string | null;
  /** A run has ended, and the account's contacts may have changed. */
  onChanged(accountId: string): void;
  onStatus(status: ContactSyncStatus): void;
  /** Replaces the network in tests. */
  fetch?: typeof fetch;
}

/** The state of one run. It must not write any more once `signal` is aborted. */
export interface ContactRun {
  account: Account;
  syncRecord: ContactSyncRecord;
  signal: AbortSignal;
}

interface Running {
  cancel: AbortController;
  result: Promise<ContactSyncStatus>;
}

/** Downloads the accounts' contacts. It only reads; nothing is changed on any server. */
export class ContactSyncEngine {
  private readonly running = new Map<string, Running>();
  private timers: NodeJS.Timeout[] = [];
  private clearing: Promise<unknown> = Promise.resolve();
  private isStopped = false;

  constructor(private readonly deps: ContactSyncDeps) {}

  start(listAccounts: () => Account[]): void {
    this.stop();
    this.isStopped = false;
    const check = () => this.syncDueAccounts(listAccounts());
    this.timers = [setTimeout(check, FIRST_DELAY_MS), setInterval(check, CHECK_MS)];
    for (const timer of this.timers) timer.unref();
  }

  /** Runs in progress write nothing after this. */
  stop(): void {
    this.isStopped = true;
    for (const timer of this.timers) clearTimeout(timer);
    for (const accountId of this.running.keys()) this.cancel(accountId);
  }

  /** After an outage, accounts whose server could not be reached are also retried. */
  syncDueAccounts(accounts: readonly Account[], { afterOutage = false } = {}): void {
    if (!this.deps.isOnline()) return;
    for (const account of this.due(accounts, Date.now(), afterOutage)) void this.sync(account);
  }

  /** The accounts whose last automatic sync was too long ago. */
  due(accounts: readonly Account[], now = Date.now(), afterOutage = false): Account[] {
    return accounts.filter((account) => {
      const { enabled, state, error, lastSyncAt } = this.status(account);
      const isBlocked = state === "needs-signin" || error === "oauth-unavailable";
      if (!enabled || isBlocked || this.running.has(account.id)) return false;
      // A clock that was wrong must not put the next sync off for years.
      const age = Math.abs(now - (Date.parse(lastSyncAt ?? "") || 0));
      return age >= CONTACT_SYNC_INTERVAL_MS || (afterOutage && error === "network");
    });
  }

  status(account: Account): ContactSyncStatus {
    const { db, oauthConfigured } = this.deps;
    const { source, blocked } = contactSourceFor(account);
    const record = db.book.getSync(account.id, source);
    // `record.state` holds what the next run needs, such as sync tokens; `lastState` is how the last run ended.
    const status: ContactSyncStatus = {
      accountId: account.id,
      email: account.email,
      source,
      enabled: record.enabled,
      state: this.running.has(account.id) ? "syncing" : record.lastState || "never",
      lastSyncAt: record.lastSyncAt,
      error: record.lastError,
      count: db.book.count({ accountId: account.id, source }),
      serverUrl: record.serverUrl,
      offeredUrl:
        (record.lastError === "unconfirmed" && (record.state as CardDavSyncState).offeredUrl) || null,
    };
    if (blocked)
      return { ...status, state: "needs-signin", error: blocked, lastSyncAt: null, serverUrl: null };
    if (source === "carddav" || oauthConfigured(source)) return status;
    const state = status.state === "never" ? "unavailable" : status.state;
    return { ...status, state, error: "oauth-unavailable" };
  }

  setEnabled(account: Account, enabled: boolean): ContactSyncStatus {
    if (!enabled) this.cancel(account.id);
    this.deps.db.book.setSync(account.id, contactSourceFor(account).source, { enabled });
    return this.status(account);
  }

  /** Sets the address of the account's address books; with null, they are discovered automatically. */
  setServerUrl(account: Account, url: string | null): ContactSyncStatus {
    const serverUrl = url?.trim() || null;
    if (serverUrl && !isSecureUrl(new URL(serverUrl))) throw new Error("https-required");
    this.cancel(account.id);
    this.deps.db.book.setSync(account.id, "carddav", { serverUrl, state: {} });
    return this.status(account);
  }

  /**
   * Turns the sync off for these accounts, then deletes their contacts. A sync that starts meanwhile waits for that.
   */
  turnOffAndClear(accountIds: readonly string[], clear: () => Promise<number>): Promise<number> {
    for (const accountId of accountIds) {
      this.cancel(accountId);
      for (const source of SYNCED_SOURCES) {
        this.deps.db.book.setSync(accountId, source, {
          state: {},
          lastSyncAt: null,
          lastState: "never",
          lastError: null,
          enabled: false,
        });
      }
    }
    const cleared = clear();
    this.clearing = Promise.allSettled([this.clearing, cleared]);
    return cleared;
  }

  /** Discards any further results of the account's current run. */
  cancel(accountId: string): void {
    this.running.get(accountId)?.cancel.abort();
    this.running.delete(accountId);
  }

  /** Starts a sync, or joins the one in progress, and resolves at its end. Never rejects. */
  sync(account: Account): Promise<ContactSyncStatus> {
    const current = this.running.get(account.id);
    if (current) return current.result;
    const cancel = new AbortController();
    const run: Running = { cancel, result: this.runToEnd(account, cancel.signal) };
    this.running.set(account.id, run);
    this.deps.onStatus(this.status(account));
    return run.result;
  }

  private async runToEnd(account: Account, signal: AbortSignal): Promise<ContactSyncStatus> {
    const before = this.status(account);
    await this.clearing;
    await this.run(account, signal).catch((error) => console.warn("[contacts]", error));
    if (this.isStopped) return before;
    if (!signal.aborted) this.running.delete(account.id);
    const status = this.status(account);
    this.deps.onStatus(status);
    return status;
  }

  private async run(account: Account, signal: AbortSignal): Promise<void> {
    if (signal.aborted) return;
    const { book } = this.deps.db;
    const { source, blocked } = contactSourceFor(account);
    const syncRecord = book.getSync(account.id, source);
    if (blocked || !syncRecord.enabled) return;
    const run = { account, syncRecord, signal };
    const failed = await (source === "carddav"
      ? syncCardDav(this.deps, run)
      : syncCloud(this.deps, run, source)
    )
      .then(() => null)
      .catch((error: unknown) => ({ error }));
    // Switched off, reset or removed meanwhile: discard this run's result.
    if (signal.aborted) return;
    const failure = failed && errorCode(failed.error);
    const offeredUrl = failed?.error instanceof CardDavUnconfirmedError && failed.error.address;
    book.setSync(account.id, source, {
      lastSyncAt: nowIso(),
      lastError: failure,
      lastState: failure ? (FAILED_STATES[failure] ?? "error") : "ok",
      ...(offeredUrl && { state: { ...syncRecord.state, offeredUrl } }),
    });
    this.deps.onChanged(account.id);
  }
}
