import { mkdirSync } from "node:fs";
import { DAY_MS } from "../common/time";
import { finishRemoval } from "./accounts/accounts";
import { startWorker } from "./accounts/workers";
import { type EngineContext, type EngineService, inBackground, whenBackgroundIdle } from "./context";
import { resetCategoriesAndRisk } from "./mail/upgradeStored";

const TICK_MS = 30_000;
const BACKGROUND_TIMEOUT_MS = 1000;

/** Runs the accounts' workers and the services of all features, from the start of the program to its end. */
export class MailEngine {
  private timers: NodeJS.Timeout[] = [];

  constructor(
    readonly context: EngineContext,
    services: readonly EngineService[],
  ) {
    mkdirSync(context.paths.attachmentsDir, { recursive: true });
    context.services.push(...services);
  }

  /** Returns as soon as everything has been started, without waiting for any server. */
  startAll(): void {
    const { store, deps } = this.context;
    if (deps.testOverrides?.resetCategoriesAndRisk) resetCategoriesAndRisk(store);
    for (const account of store.listAccounts()) inBackground(() => startWorker(this.context, account));
    for (const account of store.listRemovedAccounts())
      inBackground(() => finishRemoval(this.context, account));
    const deleteUnusedFiles = () => this.context.notifyServices("deleteUnusedFiles");
    this.timers = [
      setInterval(() => this.context.notifyServices("tick"), TICK_MS),
      // A timer counts only the hours that the computer is awake, so this doesn't coincide with the sync after a wake-up.
      setInterval(deleteUnusedFiles, DAY_MS),
    ];
    this.context.notifyServices("start");
    deleteUnusedFiles();
  }

  async stopAll(): Promise<void> {
    for (const timer of this.timers) clearInterval(timer);
    const { services, workers } = this.context;
    for (const service of services) await service.stop?.();
    await Promise.allSettled([...workers.values()].map((worker) => worker.stop()));
    workers.clear();
    // The store closes next, and what still runs may be about to use it.
    await whenBackgroundIdle(BACKGROUND_TIMEOUT_MS);
  }

  /** Call when the computer wakes up or the network is back. */
  wakeAll(): void {
    for (const worker of this.context.workers.values()) inBackground(() => worker.wake());
    this.context.notifyServices("wake");
  }
}
