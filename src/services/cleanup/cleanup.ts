/*
 * Checks the accounts on a timer and deletes old mail in those where the user has turned this on.
 * The timers call `cleanDueAccounts`, which asks `isDue` about one account after another and
 * awaits `clean` for those that are due. The choice, the time of the last completed run and the
 * log are kept per account in the key-value store, while `running` holds the runs in progress.
 * `cleanupFeature` hands the same service instance to the engine and to the request handlers.
 */
import { appendFile } from "node:fs/promises";
import type { CleanupMode } from "../../bridge/requests/cleanup";
import { errorText } from "../../common/errors";
import type { Account } from "../../common/records/accounts";
import { nowIso } from "../../core/ids";
import { type EngineContext, type EngineService, inBackground } from "../../engine/context";
import type { Feature } from "../../engine/feature";
import { AutoDeleteRun } from "./autoDelete";
import { serverAutoDeletes } from "./oldMail";

const FIRST_DELAY_MS = 3 * 60_000;
const CHECK_INTERVAL_MS = 60 * 60_000;
const GAP_MIN_MS = 12 * 60 * 60_000;

const choiceKey = (accountId: string) => `autoDelete:${accountId}`;
/**
 * Written only when a run ends without an error, so a failed account stays due and is tried again
 * at the next hourly check.
 */
const lastRunKey = (accountId: string) => `autoDeleteLast:${accountId}`;
const logKey = (accountId: string) => `autoDeleteLog:${accountId}`;
const LOG_LINES = 30;

/** Deletes old mail from Trash and Spam, in the accounts for which the user has turned this on. */
export class AutoDeleteService implements EngineService {
  private timers: NodeJS.Timeout[] = [];
  private readonly running = new Set<string>();

  constructor(private readonly context: EngineContext) {}

  start(): void {
    const cleanDueAccounts = () => inBackground(() => this.cleanDueAccounts());
    const { delayMs = FIRST_DELAY_MS } = this.context.deps.testOverrides?.autoDelete ?? {};
    // Both timers count from the start, so by default checks come after 3, 60 and 120 minutes, and
    // so on.
    this.timers = [setTimeout(cleanDueAccounts, delayMs), setInterval(cleanDueAccounts, CHECK_INTERVAL_MS)];
  }

  stop(): void {
    for (const timer of this.timers) clearTimeout(timer);
  }

  mode(account: Account): CleanupMode {
    if (serverAutoDeletes(account)) return "server";
    // Only a stored `true` means on. A missing or different value means off, so nothing is deleted
    // without an explicit choice.
    return this.context.store.getKv<unknown>(choiceKey(account.id), false) === true ? "on" : "off";
  }

  setEnabled(accountId: string, on: boolean): CleanupMode {
    const { store, emit } = this.context;
    const account = this.context.account(accountId);
    if (this.mode(account) !== "server") {
      store.setKv(choiceKey(accountId), on);
      this.log(accountId, `auto-delete ${accountId}: turned ${on ? "on" : "off"}`);
    }
    emit("cleanup:changed", {});
    return this.mode(account);
  }

  async cleanDueAccounts(): Promise<void> {
    for (const account of this.context.store.listAccounts()) {
      // `clean` catches a failed run, so one account's error doesn't keep the next from its turn.
      if (this.isDue(account)) await this.clean(account);
    }
  }

  private isDue(account: Account): boolean {
    const { store, workers } = this.context;
    // A run can outlast the hourly interval, and its time is stored only at the end, so `running`
    // is what prevents a second run beside it.
    if (!workers.has(account.id) || this.running.has(account.id) || this.mode(account) !== "on") return false;
    // The clock may have been wrong at the last run.
    return Math.abs(Date.now() - store.getKv<number>(lastRunKey(account.id), 0)) >= GAP_MIN_MS;
  }

  private async clean({ id }: Account): Promise<void> {
    const { context } = this;
    const { ageDays } = context.deps.testOverrides?.autoDelete ?? {};
    this.running.add(id);
    try {
      await new AutoDeleteRun(context, id, (line) => this.log(id, line), ageDays).run();
      context.store.setKv(lastRunKey(id), Date.now());
    } catch (error) {
      this.log(id, `auto-delete ${id}: failed: ${errorText(error)}`);
    } finally {
      this.running.delete(id);
    }
  }

  /** Keeps the latest log lines, so that missing mail can be traced later. */
  private log(accountId: string, line: string): void {
    const { store } = this.context;
    const stamped = `${nowIso()} ${line}`;
    console.info("[main]", stamped);
    const lines = [...store.getKv<string[]>(logKey(accountId), []), stamped];
    // With 30 lines stored, the new one pushes out the oldest.
    store.setKv(logKey(accountId), lines.slice(-LOG_LINES));
    const file = this.context.deps.testOverrides?.autoDelete?.log;
    if (file) void appendFile(file, `${stamped}\n`).catch(() => {});
  }
}

export function cleanupFeature(context: EngineContext) {
  const service = new AutoDeleteService(context);
  return {
    services: [service],
    requests: {
      cleanup: {
        status: () =>
          Object.fromEntries(
            context.store.listAccounts().map((account) => [account.id, service.mode(account)]),
          ),
        set: (accountId, on) => service.setEnabled(accountId, on),
      },
    },
  } satisfies Feature;
}
