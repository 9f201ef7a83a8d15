import { cleanShortName } from "../../common/accountAppearance";
import type { Account } from "../../common/records/accounts";

type Named = Pick<Account, "id" | "email" | "displayName" | "shortName">;

/** Possible labels for an account, friendliest first. Each returns an empty string if it doesn't apply. */
const CANDIDATES: ((account: Named) => string)[] = [
  ({ displayName }) => (displayName.includes("@") ? "" : displayName.trim()),
  ({ email }) => email.split("@")[0]!,
  ({ email }) => email.split("@")[1] ?? "",
  ({ email }) => email,
];

const keyOf = (label: string) => label.trim().toLowerCase();

/** How many accounts have, or could get, each label. */
function countUses(
  accounts: readonly Named[],
  labels: ReadonlyMap<string, string>,
  candidateOf: (account: Named) => string,
): Map<string, number> {
  const uses = new Map<string, number>();
  for (const account of accounts) {
    const own = [labels.get(account.id) ?? "", candidateOf(account)].map(keyOf);
    for (const key of new Set(own)) uses.set(key, (uses.get(key) ?? 0) + 1);
  }
  return uses;
}

/** A short name for each account that no other account has, by account id. */
export function accountLabels(accounts: readonly Named[]): ReadonlyMap<string, string> {
  const labels = new Map<string, string>();
  for (const account of accounts) {
    const shortName = cleanShortName(account.shortName);
    if (shortName) labels.set(account.id, shortName);
  }
  for (const candidateOf of CANDIDATES) {
    const unnamed = accounts.filter(({ id }) => !labels.has(id));
    const uses = countUses(accounts, labels, candidateOf);
    for (const account of unnamed) {
      const candidate = candidateOf(account);
      if (candidate && uses.get(keyOf(candidate)) === 1) labels.set(account.id, candidate);
    }
  }
  for (const { id, email } of accounts) if (!labels.has(id)) labels.set(id, email);
  return labels;
}

/** An account's colour as a text colour that stays readable on light and dark themes. */
export function accountInk(color: string): string {
  return `color-mix(in srgb, ${color} 62%, var(--ink))`;
}
