import type { ContactSuggestion } from "../../common/records/contacts";
import type { EmailAddress } from "../../common/records/messages";
import { nowIso } from "../ids";
import { listAccounts } from "./accounts";
import type { MailStore } from "./mailStore";

/** Addresses for the composer: neither the user's own, blocked ones nor those of the letter's recipients. */
export function suggestContacts(
  store: MailStore,
  prefix: string,
  recipients: readonly EmailAddress[] = [],
): ContactSuggestion[] {
  const own = listAccounts(store).map(({ email }) => email.toLowerCase());
  const blocked = store.blocks.matcher();
  const isLeftOut = (email: string) => own.includes(email) || blocked.match(email) !== null;
  return store.book.suggest(prefix, recipients, isLeftOut);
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
