import { cleanShortName } from "../../common/accountLook";
import type { Account } from "../../common/records/accounts";

type Named = Pick<Account, "id" | "email" | "displayName" | "shortName">;

/** What an account may be called, the friendliest first; the empty text when it offers nothing. */
const CANDIDATES: ((account: Named) => string)[] = [
  ({ displayName }) => (displayName.includes("@") ? "" : displayName.trim()),
  ({ email }) => email.split("@")[0]!,
  ({ email }) => email.split("@")[1] ?? "",
  ({ email }) => email,
];

const keyOf = (label: string) => label.trim().toLowerCase();

/** A short name for each account that no other account has, by account id. */
export function accountLabels(accounts: readonly Named[]): ReadonlyMap<string, string> {
  const labels = new Map<string, string>();
  for (const account of accounts) {
    const shortName = cleanShortName(account.shortName);
    if (shortName) labels.set(account.id, shortName);
  }
  for (const candidateOf of CANDIDATES) {
    if (labels.size === accounts.length) break;
    const uses = new Map<string, number>();
    const count = (key: string) => uses.set(key, (uses.get(key) ?? 0) + 1);
    for (const account of accounts) {
      const given = keyOf(labels.get(account.id) ?? "");
      const candidate = keyOf(candidateOf(account));
      if (given) count(given);
      if (candidate && candidate !== given) count(candidate);
    }
    const free = accounts.filter((account) => !labels.has(account.id));
    for (const account of free) {
      const candidate = candidateOf(account);
      if (uses.get(keyOf(candidate)) === 1) labels.set(account.id, candidate);
    }
  }
  for (const account of accounts) if (!labels.has(account.id)) labels.set(account.id, account.email);
  return labels;
}

/** An account's colour as a text colour that stays readable on light and dark themes. */
export function accountInk(color: string): string {
  return `color-mix(in srgb, ${color} 62%, var(--ink))`;
}
