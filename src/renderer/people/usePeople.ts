import { normalizeSender } from "../../common/addresses";
import { ownAddresses } from "../../common/identities";
import type { Account } from "../../common/records/accounts";
import type { MessageSummary } from "../../common/records/messages";
import { useStore } from "../store/store";
import { messageRole } from "../store/views";
import { accountLabels } from "./accountLabels";
import { type OwnAddresses, type RowPeople, rowPeople } from "./rowPeople";

/** Computes once for each new list, however many rows ask. */
function memoizeLatest<Item, Result>(compute: (list: Item[]) => Result): (list: Item[]) => Result {
  let last: { list: Item[]; result: Result } | undefined;
  return (list) => {
    if (last?.list !== list) last = { list, result: compute(list) };
    return last.result;
  };
}

const labelsOf = memoizeLatest<Account, ReadonlyMap<string, string>>(accountLabels);
const ownAddressesOf = memoizeLatest<Account, OwnAddresses>(ownAddresses);

export function useAccount(accountId: string | null): Account | undefined {
  return useStore(({ accounts }) => accounts.find(({ id }) => id === accountId));
}

export function useAccountLabels(): ReadonlyMap<string, string> {
  return useStore((state) => labelsOf(state.accounts));
}

interface AccountTag {
  account: Account;
  label: string;
}

/** The tag that identifies the account; null if the user has only one. */
export function useAccountTag(accountId: string): AccountTag | null {
  const accounts = useStore((state) => state.accounts);
  const account = accounts.find(({ id }) => id === accountId);
  if (accounts.length < 2 || !account) return null;
  return { account, label: labelsOf(accounts).get(accountId) ?? account.email };
}

export function useOwnAddresses(): OwnAddresses {
  return useStore((state) => ownAddressesOf(state.accounts));
}

interface TaggedRowPeople extends RowPeople {
  /** Names the sending address when the user has several. */
  fromTag: string | null;
}

export function useRowPeople(message: MessageSummary): TaggedRowPeople {
  const accounts = useStore((state) => state.accounts);
  const folderRole = useStore(({ folders }) => messageRole(message, folders));
  const people = rowPeople(message, { own: ownAddressesOf(accounts), folderRole });
  return { ...people, fromTag: fromTag(accounts, people) };
}

function fromTag(accounts: Account[], { isOutgoing, sentFrom }: RowPeople): string | null {
  if (!isOutgoing || !sentFrom || ownAddressesOf(accounts).size < 2) return null;
  // Compared without plus tags: mail from "me+shop@…" comes from the account "me@…".
  const sender = normalizeSender(sentFrom);
  const account = accounts.find(({ email }) => normalizeSender(email) === sender);
  return account ? (labelsOf(accounts).get(account.id) ?? account.email) : sentFrom;
}
