import type { Identity } from "../../common/records/accounts";
import { useStore } from "../store/store";
import { tellFailure } from "../toasts/tellFailure";

/** One after the other, since each save sends an account's whole list. */
let lastSave: Promise<unknown> = Promise.resolve();

/** Changes the sending addresses of an account as they are when its turn comes; tells whether the core has them. */
export function saveIdentities(
  accountId: string,
  change: (identities: Identity[]) => Identity[],
): Promise<boolean> {
  const save = async () => {
    const { accounts, refreshAccounts } = useStore.getState();
    const account = accounts.find(({ id }) => id === accountId);
    if (!account) return false;
    await mail.accounts.update(accountId, { identities: change(account.identities) });
    await refreshAccounts();
    return true;
  };
  const saved = lastSave.then(save).catch((error: unknown) => {
    tellFailure(error);
    return false;
  });
  lastSave = saved;
  return saved;
}

export function saveIdentity(accountId: string, email: string, patch: Partial<Identity>): Promise<boolean> {
  return saveIdentities(accountId, (identities) =>
    identities.map((identity) => (identity.email === email ? { ...identity, ...patch } : identity)),
  );
}
