import { uniqueEmails } from "../../common/addresses";
import type { Contact } from "../../common/records/contacts";
import { foldText } from "./fold";
import { byPriority } from "./peopleIndex";
import type { VCard } from "./vcard";

/**
 * Merges entries that share an address and a name, directly or through others, into one card per person. Couples share
 * an address, and colleagues that of their office. An entry without a name belongs to the first who has its address.
 */
export function* mergeContacts(contacts: readonly Contact[]): Generator<VCard, void> {
  const ordered = [...contacts].sort(byPriority);
  const named = ordered.filter(({ name }) => name).reverse();
  const firstNames = new Map(named.flatMap(({ emails, name }) => emails.map((email) => [email, name])));
  const keysOf = ({ emails, name }: Contact) =>
    emails.map((email) => `${email} ${foldText(name || firstNames.get(email) || "")}`);
  const keyed = ordered.flatMap((contact) => keysOf(contact).map((key) => ({ key, contact })));
  const entriesByKey = Map.groupBy(keyed, ({ key }) => key);

  const remaining = new Set(ordered);
  for (const first of remaining) {
    const person = new Set([first]);
    // This also visits the entries that it adds.
    for (const contact of person) {
      remaining.delete(contact);
      for (const key of keysOf(contact)) {
        for (const entry of entriesByKey.get(key) ?? []) person.add(entry.contact);
        entriesByKey.delete(key);
      }
    }
    yield toCard([...person].sort(byPriority));
  }
}

function toCard(group: Contact[]): VCard {
  return {
    uid: group[0]?.id ?? "",
    name: group.find((contact) => contact.name)?.name ?? "",
    emails: uniqueEmails(group.flatMap((contact) => contact.emails)),
    phones: [...new Set(group.flatMap((contact) => contact.phones))],
    company: group.find((contact) => contact.company)?.company ?? "",
    photo: group.find((contact) => contact.photo)?.photo ?? null,
  };
}
