import { reloadAllButList, subscribeToCore } from "./events";
import { explainError, isLockedError } from "./explainError";
import { recoverLetters } from "./recovery";
import type { GetStore, SetStore } from "./store";

export interface BootActions {
  /** Loads the page's initial state from the core. Further calls share the first call's result. */
  boot(): Promise<void>;
}

export function bootActions(set: SetStore, get: GetStore): BootActions {
  let booting: Promise<void> | null = null;

  async function readFirstScreen(): Promise<void> {
    const [accounts, syncStatus, features, labels] = await Promise.all([
      mail.accounts.list(),
      mail.sync.status(),
      mail.shell.features().catch(() => get().features),
      mail.labels.list(),
      mail.settings.get().then(get().applySettings),
    ]);
    set({ accounts, syncStatus, features, labels, showWizard: accounts.length === 0 });
    await get().loadMessages();
  }

  /**
   * The core refuses the first screen's requests while the app is locked, so they are made after unlocking.
   */
  async function retryAfterUnlock(work: () => Promise<void>): Promise<void> {
    for (;;) {
      let stop = () => {};
      const unlocked = new Promise<void>((resolve) => {
        stop = mail.on("lock:changed", ({ locked }) => {
          if (!locked) resolve();
        });
      });
      try {
        return await work();
      } catch (error) {
        if (!isLockedError(error)) throw error;
        set({ locked: true });
        await unlocked;
        set({ locked: false });
      } finally {
        stop();
      }
    }
  }

  async function start(): Promise<void> {
    subscribeToCore(set, get);
    await retryAfterUnlock(readFirstScreen);
    reloadAllButList(set, get);
    set({ booted: true });
    retryAfterUnlock(() => recoverLetters(get)).catch(get().showFailure);
  }

  return {
    boot() {
      booting ??= start().catch((error) => {
        set({ bootFailure: explainError(error) });
        throw error;
      });
      return booting;
    },
  };
}
