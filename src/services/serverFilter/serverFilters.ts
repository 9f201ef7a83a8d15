import type { Account } from "../../common/records/accounts";
import type { SieveState } from "../../common/records/blocking";
import { nowIso } from "../../core/ids";
import { Rounds } from "../../core/rounds";
import type { ServerFilters } from "../../engine/arrivals/blocking";
import { type EngineContext, type EngineService, inBackground } from "../../engine/context";
import { type SieveOutcome, syncSieve } from "./syncSieve";

const PORT = 4190;
const STEP_MS = 8000;
const AFTER_CHANGE_MS = 1500;
const AFTER_START_MS = 10_000;

/** How the last push to a server ended. `begun`: a filter may be in force there all the same, so it is tried again. */
type PushRecord = SieveOutcome & { begun?: boolean };

const stateKey = (accountId: string) => `sieve:${accountId}`;
const setOf = (patterns: readonly string[]) => [...patterns].sort().join(",");

/** Keeps the block list on the accounts' mail servers too, so that it works while this program is closed. */
export class BlockFilters implements ServerFilters, EngineService {
  private timer: NodeJS.Timeout | undefined;
  private isStopped = false;
  private readonly rounds = new Rounds(() => this.syncAll());

  constructor(private readonly context: EngineContext) {}

  start(): void {
    this.isStopped = false;
    if (this.context.store.listAccounts().some((account) => this.isBehind(account))) {
      this.schedule(AFTER_START_MS);
    }
  }

  stop(): void {
    this.isStopped = true;
    clearTimeout(this.timer);
  }

  listChanged(): void {
    this.schedule(AFTER_CHANGE_MS);
  }

  stateOf({ id, provider, authKind }: Account): SieveState {
    if (provider !== "imap" || authKind !== "password") {
      return { accountId: id, state: "unsupported", reason: "provider", patterns: [] };
    }
    const { state, reason, patterns } = this.recordOf(id);
    return { accountId: id, state, reason, patterns };
  }

  private recordOf(accountId: string): PushRecord {
    return this.context.store.getKv(stateKey(accountId), { state: "none", reason: null, patterns: [] });
  }

  private isBehind(account: Account): boolean {
    const wanted = this.context.store.blocks.list().map(({ pattern }) => pattern);
    const { state, reason, patterns } = this.stateOf(account);
    if (reason === "provider") return false;
    return (
      this.isUnsure(account) ||
      (state === "server" && setOf(patterns) !== setOf(wanted)) ||
      (state === "none" && wanted.length > 0)
    );
  }

  /** An answer may have been lost, so that a filter may be in force there that nobody knows of. */
  private isUnsure({ id }: Account): boolean {
    const { state, begun } = this.recordOf(id);
    return state === "error" || begun === true;
  }

  private schedule(delayMs: number): void {
    clearTimeout(this.timer);
    this.timer = setTimeout(() => inBackground(() => this.rounds.ask()), delayMs);
  }

  /** One account after another; each has the outcome written down. */
  private async syncAll(): Promise<void> {
    const { store, emit } = this.context;
    for (const account of store.listAccounts()) {
      await this.sync(account);
      if (this.isStopped) return;
    }
    emit("blocking:changed", {});
  }

  private async sync(account: Account): Promise<void> {
    const { store, secrets, deps } = this.context;
    const { state, reason } = this.stateOf(account);
    const entries = store.blocks.list();
    if (reason === "provider" || !account.imap) return;
    if (entries.length === 0 && state !== "server" && !this.isUnsure(account)) return;
    const trash = store.findFolderByRole(account.id, "trash")?.remoteId;
    const password = secrets.get(account.secretRef);
    if (!trash || !password) return;
    const mayBeThere = state === "server" || this.isUnsure(account);
    store.setKv(stateKey(account.id), { ...this.recordOf(account.id), begun: true });
    const found = await syncSieve({
      ...(deps.tuning?.sieve ?? { host: account.imap.host, port: PORT, security: "starttls" }),
      timeoutMs: STEP_MS,
      user: account.email,
      password,
      trash,
      entries,
    });
    if (this.isStopped) return;
    const isRefused = found.state === "unsupported";
    const patterns = isRefused ? entries.map(({ pattern }) => pattern) : found.patterns;
    const begun = isRefused && mayBeThere;
    store.setKv(stateKey(account.id), { ...found, patterns, at: nowIso(), ...(begun && { begun }) });
  }
}
