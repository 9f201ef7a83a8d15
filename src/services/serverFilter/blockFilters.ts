import { setTimeout as sleep } from "node:timers/promises";
import type { Account } from "../../common/records/accounts";
import type { BlockEntry, SieveState } from "../../common/records/blocking";
import { SerialQueue } from "../../common/serialQueue";
import { nowIso } from "../../core/ids";
import { Rounds } from "../../core/rounds";
import type { ServerFilters } from "../../engine/arrivals/blocking";
import { type EngineContext, type EngineService, inBackground } from "../../engine/context";
import { type FilterRecord, filterPresence, NO_RECORD, needsPush, recordAfterPush } from "./filterRecord";
import { type SieveOutcome, type SievePush, syncSieve } from "./syncSieve";

const PORT = 4190;
const STEP_TIMEOUT_MS = 8000;
const CHANGE_DEBOUNCE_MS = 1500;
const START_DELAY_MS = 10_000;
/** How long quitting waits for the filter of a removed account to be taken off its server. */
const QUIT_WAIT_MS = 2000;

const stateKey = (accountId: string) => `sieve:${accountId}`;

/** Keeps the block list on the accounts' mail servers too, so that it works while this program is closed. */
export class BlockFilters implements ServerFilters, EngineService {
  private timer: NodeJS.Timeout | undefined;
  private isStopped = false;
  private readonly rounds = new Rounds(() => this.syncAll());
  private readonly pushes = new SerialQueue();
  private lastRemoval: Promise<unknown> = Promise.resolve();

  constructor(private readonly context: EngineContext) {}

  start(): void {
    this.isStopped = false;
    if (this.context.store.listAccounts().some((account) => this.isBehind(account))) {
      this.schedule(START_DELAY_MS);
    }
  }

  async stop(): Promise<void> {
    this.isStopped = true;
    clearTimeout(this.timer);
    await Promise.race([this.lastRemoval, sleep(QUIT_WAIT_MS, null, { ref: false })]);
  }

  /** Starts removing the filter at once, while the account's password is still stored. */
  onAccountRemoving(account: Account): void {
    const record = this.recordOf(account.id);
    if (filterPresence(record) === "no") return;
    this.lastRemoval = this.push(account, [], record.trash ?? "") ?? this.lastRemoval;
  }

  onBlockListChanged(): void {
    this.schedule(CHANGE_DEBOUNCE_MS);
  }

  stateOf({ id, provider, authKind }: Account): SieveState {
    if (provider !== "imap" || authKind !== "password") {
      return { accountId: id, state: "unsupported", reason: "provider", patterns: [] };
    }
    const { state, reason, patterns } = this.recordOf(id);
    // "local": the server has our filter, but the user's own filters there keep it from being used or updated.
    return { accountId: id, state, reason, patterns: state === "local" ? [] : patterns };
  }

  private recordOf(accountId: string): FilterRecord {
    return this.context.store.getKv(stateKey(accountId), NO_RECORD);
  }

  private trashOf({ id }: Account): string | undefined {
    return this.context.store.findFolderByRole(id, "trash")?.remoteId;
  }

  private isBehind(account: Account): boolean {
    if (this.stateOf(account).reason === "provider") return false;
    const patterns = this.context.store.blocks.list().map(({ pattern }) => pattern);
    return needsPush(this.recordOf(account.id), patterns, this.trashOf(account));
  }

  private schedule(delayMs: number): void {
    clearTimeout(this.timer);
    this.timer = setTimeout(() => inBackground(() => this.rounds.run()), delayMs);
  }

  /** Syncs one account after another, and records each outcome. */
  private async syncAll(): Promise<void> {
    const { store, emit } = this.context;
    for (const account of store.listAccounts()) {
      await this.sync(account);
      if (this.isStopped) return;
    }
    emit("blocking:changed", {});
  }

  private async sync(account: Account): Promise<void> {
    const { store } = this.context;
    const entries = store.blocks.list();
    const before = this.recordOf(account.id);
    const trash = this.trashOf(account);
    if (!trash || (entries.length === 0 && filterPresence(before) === "no")) return;
    const pushed = this.push(account, entries, trash);
    if (!pushed) return;
    // If the program quits during the push, the next start pushes again.
    store.setKv(stateKey(account.id), { ...before, begun: true });
    const outcome = await pushed;
    if (this.isStopped || !store.getAccount(account.id)) return;
    store.setKv(stateKey(account.id), { ...recordAfterPush(before, outcome, entries, trash), at: nowIso() });
  }

  /** Pushes run one after another, so the latest list wins. Null when the account can't sign in to a filter service. */
  private push(account: Account, entries: BlockEntry[], trash: string): Promise<SieveOutcome> | null {
    const { secrets, deps } = this.context;
    if (this.stateOf(account).reason === "provider" || !account.imap) return null;
    const password = secrets.get(account.secretRef);
    if (!password) return null;
    const push: SievePush = {
      ...(deps.testOverrides?.sieve ?? { host: account.imap.host, port: PORT, security: "starttls" }),
      timeoutMs: STEP_TIMEOUT_MS,
      user: account.email,
      password,
      trash,
      previousTrash: this.recordOf(account.id).trash,
      entries,
    };
    return this.pushes.run(() => syncSieve(push));
  }
}
