import type { Identity } from "../../../common/records/accounts";
import { useStore } from "../../store/store";
import { tellFailure } from "../useOrderedList";

/** One after the other: each save sends an account's whole list of identities. */
let lastSave = Promise.resolve();

export function saveIdentity(accountId: string, email: string, patch: Partial<Identity>): void {
  const save = async () => {
    const { accounts, refreshAccounts } = useStore.getState();
    const account = accounts.find(({ id }) => id === accountId);
    if (!account) return;
    const identities = account.identities.map((identity) =>
      identity.email === email ? { ...identity, ...patch } : identity,
    );
    await mail.accounts.update(accountId, { identities });
    await refreshAccounts();
  };
  lastSave = lastSave.then(save).catch(tellFailure);
}
