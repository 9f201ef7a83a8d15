import type { CardDavSyncState, ContactInput } from "../../common/records/contacts";
import { type ParsedVCard, parseVCards, vcardToInput } from "../../core/contacts/readVCards";
import { runInTurns } from "../../core/turns";
import {
  type AddressBookInfo,
  type BookSyncState,
  CardDavClient,
  type FetchedCard,
} from "./carddav/cardDavClient";
import { DavConnection } from "./carddav/davConnection";
import { hrefKey } from "./carddav/multistatus";
import { findCardDavEndpoints } from "./carddav/startAddresses";
import type { ContactRun, ContactSyncDeps } from "./contactSyncEngine";
import { CardDavAuthError, ContactsApiError } from "./failures";
import { deleteContacts, writeContacts } from "./writeContacts";

/** Brings an account's address books up to date with their server. */
export async function syncCardDav({ db, password, fetch }: ContactSyncDeps, run: ContactRun): Promise<void> {
  const { account, syncRecord, signal } = run;
  const secret = password(account);
  if (!secret) throw new CardDavAuthError("No stored password");
  const { candidates, isTrustedHost } = await findCardDavEndpoints(
    account.email,
    account.imap?.host,
    syncRecord.serverUrl,
  );
  const dav = new DavConnection({
    username: account.email,
    password: secret,
    isTrustedHost,
    signal,
    ...(fetch && { fetch }),
  });
  const client = new CardDavClient(dav);
  const state = syncRecord.state as CardDavSyncState;
  const { home, books } = (await fetchKnownBooks(client, state)) ?? (await client.discover(candidates));
  // If the books have moved, what only the previous server had stays, as imported contacts.
  const previousContacts = home === state.home ? [] : await db.book.listContacts(account.id);
  await writeContacts(db, null, "import", previousContacts, signal);

  const bookStates: Record<string, BookSyncState> = {};
  let missing = 0;
  for (const book of books) {
    const key = hrefKey(book.href);
    const previous = state.books?.[key] ?? { syncToken: null, ctag: null };
    const known = await db.book.etags(account.id, "carddav", key);
    // Only finds the changes; the cards themselves are downloaded below.
    const { wanted, deletes, syncToken, ctag } = await client.syncBook(book, previous, known);
    await deleteContacts(db, account.id, "carddav", deletes, signal);
    let missingHere = 0;
    for await (const batch of client.multiget(book.href, wanted)) {
      await writeContacts(db, account.id, "carddav", await toContacts(batch.cards, key), signal);
      missingHere += batch.missing;
    }
    // The next run asks again for the missing cards.
    bookStates[key] = missingHere > 0 ? previous : { syncToken, ctag };
    missing += missingHere;
  }
  signal.throwIfAborted();
  for (const collection of db.book.collections(account.id, "carddav")) {
    if (bookStates[collection]) continue;
    await db.book.removeContactsInSteps({ accountId: account.id, source: "carddav", collection });
    signal.throwIfAborted();
  }
  if (previousContacts.length > 0) {
    const traitsOf = ({ sourceId, emails }: ContactInput) => [sourceId, ...emails];
    const synced = new Set((await db.book.listContacts(account.id)).flatMap(traitsOf));
    const doubles = previousContacts.filter((contact) =>
      traitsOf(contact).some((trait) => synced.has(trait)),
    );
    const ids = doubles.map(({ sourceId }) => sourceId);
    await deleteContacts(db, null, "import", ids, signal);
  }
  db.book.setSync(account.id, "carddav", { state: { home, books: bookStates } });
  if (missing > 0) throw new ContactsApiError(`CardDAV left out ${missing} cards,`, 500);
}

/** The books at their last known address; null when they have to be discovered. */
async function fetchKnownBooks(
  client: CardDavClient,
  { home, books: bookStates }: CardDavSyncState,
): Promise<{ home: string; books: AddressBookInfo[] } | null> {
  if (!home) return null;
  const isItselfBook = bookStates?.[hrefKey(home)] !== undefined;
  const withSyncState = Object.values(bookStates ?? {}).some(({ syncToken }) => !syncToken);
  try {
    const books = await client.listBooks(home, isItselfBook ? "0" : "1", { withSyncState });
    return books.length > 0 ? { home, books } : null;
  } catch (error) {
    if (error instanceof CardDavAuthError || error instanceof ContactsApiError) throw error;
    return null;
  }
}

async function toContacts(cards: readonly FetchedCard[], collection: string): Promise<ContactInput[]> {
  const contacts: ContactInput[] = [];
  await runInTurns(cards.values(), ({ href, etag, vcard }) => {
    const card = firstCard(vcard);
    if (card) contacts.push(vcardToInput(card, collection, hrefKey(href), etag));
  });
  return contacts;
}

function firstCard(vcard: string): ParsedVCard | null {
  for (const card of parseVCards(vcard)) if (card) return card;
  return null;
}
