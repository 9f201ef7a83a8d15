import type { Account, Identity } from "../../common/records/accounts";
import type { AccountPatch } from "../../common/records/requests";
import type { AppSettings } from "../../common/records/settings";
import { tellFailure } from "../toasts/tellFailure";
import { useStore } from "./store";

/** The settings whose value is a record of its own. */
type SettingsPart = {
  [Key in keyof AppSettings]: AppSettings[Key] extends object ? Key : never;
}[keyof AppSettings];

let lastEdit: Promise<unknown> = Promise.resolve();

/**
 * While the page is being left. What it asks then still reaches the core, but no answer comes back: an edit starts from
 * what the window knows, and at once.
 */
let isLeaving = false;

/** To be called before anything else saves what is left. */
export function hurryEdits(): void {
  // Behind the lock the core would refuse them; they wait, since the window may stay after all.
  isLeaving = !useStore.getState().locked;
  setTimeout(() => (isLeaving = false));
}

/** What the user did just before the app lock came is carried out when that is lifted. */
export function unlocked(): Promise<void> {
  return new Promise((resolve) => {
    if (!useStore.getState().locked) return resolve();
    const stop = useStore.subscribe(({ locked }) => {
      if (locked) return;
      stop();
      resolve();
    });
  });
}

/**
 * One edit after the other. The core replaces the lists and records in a patch whole, so each edit starts from what the
 * core has when its turn comes, never from what a screen drew before.
 */
function enqueue(edit: () => Promise<void>): Promise<boolean> {
  const turn = isLeaving ? Promise.resolve() : lastEdit.then(unlocked);
  const done = turn.then(edit).then(
    () => true,
    (error: unknown) => {
      tellFailure(error);
      return false;
    },
  );
  lastEdit = done;
  return done;
}

/** Changes the settings and shows it; tells whether the core has the change. A failure is told. */
export function editSettings(change: (settings: AppSettings) => Partial<AppSettings>): Promise<boolean> {
  return enqueue(async () => {
    const { settings, showSettings, setInboxTab } = useStore.getState();
    const patch = change(isLeaving && settings ? settings : await mail.settings.get());
    await showSettings(await mail.settings.set(patch));
    if (patch.inbox) setInboxTab("primary");
  });
}

/** As `editSettings`, for one record among the settings. */
export function editSettingsPart<Part extends SettingsPart>(
  part: Part,
  change: (current: AppSettings[Part]) => Partial<AppSettings[Part]>,
): Promise<boolean> {
  return editSettings(({ [part]: current }) => ({ [part]: { ...current, ...change(current) } }));
}

/** Changes an account and shows it; tells whether the core has the change. A failure is told. */
export function editAccount(id: string, change: (account: Account) => AccountPatch): Promise<boolean> {
  return enqueue(async () => {
    const accounts = isLeaving ? useStore.getState().accounts : await mail.accounts.list();
    const account = accounts.find((one) => one.id === id);
    if (!account) throw new Error("Account not found");
    await mail.accounts.update(id, change(account));
    await useStore.getState().refreshAccounts();
  });
}

/** As `editAccount`, for one of its sending addresses. */
export function editIdentity(
  accountId: string,
  email: string,
  change: (identity: Identity) => Partial<Identity>,
): Promise<boolean> {
  return editAccount(accountId, ({ identities }) => ({
    identities: identities.map((identity) =>
      identity.email === email ? { ...identity, ...change(identity) } : identity,
    ),
  }));
}
