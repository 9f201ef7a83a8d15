import type { ContactSuggestion } from "../../common/records/contacts";
import type { EmailAddress } from "../../common/records/messages";
import { nowIso } from "../ids";
import { listAccounts } from "./accounts";
import type { MailStore } from "./mailStore";

/** Addresses for the composer: neither the user's own nor blocked ones. */
export function suggestContacts(store: MailStore, prefix: string, limit = 8): ContactSuggestion[] {
  const exclude = listAccounts(store).map((account) => account.email.toLowerCase());
  const blocked = store.blocks.matcher();
  if (blocked.size === 0) return store.book.suggest(prefix, { limit, exclude });
  return store.book
    .suggest(prefix, { limit: limit + 8, exclude })
    .filter((person) => !blocked.matchEmail(person.email))
    .slice(0, limit);
}

/**
 * Ranks a recipient of sent mail higher among the composer's suggestions, by `weight`. The first time, earlier mail
 * from them moves to the primary tab.
 */
export function bumpContact(store: MailStore, address: EmailAddress, weight: number): void {
  store.book.noteSent(address, weight);
  // Empty unless the user writes to this person for the first time.
  const added = store.cats.noteSentTo([address], nowIso());
  if (added.length > 0) store.cats.promoteCorrespondents(added);
}
