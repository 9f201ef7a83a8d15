/*
 * Reads two lists from the Google People API and joins them into one sync result, with a separate
 * sync token for each list. One access token serves both lists, which are read one after the
 * other, page by page. Every person becomes either a deletion or a contact, with a photo address
 * noted beside it. Photos are downloaded last and written into the contact objects that the result
 * already holds.
 */
import type { ContactInput, GoogleSyncState } from "../../../common/records/contacts";
import { ContactsApiError, ContactsScopeError } from "../failures";
import { type CloudSyncResult, type CollectionListing, emptyListing, joinListings } from "./cloudSync";
import { asObject, asObjects, asText, type CloudOptions, fetchPhoto, getJson, type Json } from "./requests";

const PAGES_MAX = 500;
const PHOTOS_MAX = 300;
const BASE = "https://people.googleapis.com/v1";
/** `connections` are the contacts that the user saved; `other` are people that Google found in the user's mail. */
const COLLECTIONS = {
  connections: {
    path: "/people/me/connections?personFields=names,emailAddresses,phoneNumbers,organizations,photos,metadata",
    responseKey: "connections",
  },
  other: {
    path: "/otherContacts?readMask=names,emailAddresses,phoneNumbers,photos,metadata",
    responseKey: "otherContacts",
  },
};
type Collection = keyof typeof COLLECTIONS;

/** Reads the saved contacts of a Google account, and the people it has exchanged mail with. */
export class GooglePeopleClient {
  constructor(private readonly options: CloudOptions) {}

  async sync(previous: GoogleSyncState): Promise<CloudSyncResult<GoogleSyncState>> {
    const token = await this.options.getToken();
    const connections = await this.list("connections", token, previous.connectionsToken);
    const other = await this.list("other", token, previous.otherToken).catch((error) => {
      // If the user didn't grant access to these contacts, keep the stored ones.
      if (error instanceof ContactsScopeError) return emptyListing(false);
      throw error;
    });
    // Saved contacts come first, so they use up the limit first: with 280 photos there, only 20
    // from the other list are fetched. Contacts beyond the limit keep a null photo.
    const photos = [...connections.photos, ...other.photos].slice(0, PHOTOS_MAX);
    // These are the same objects as in the upserts, so the photo must be set on them and not on a
    // copy. A failed download gives null and doesn't end the run.
    for (const [contact, address] of photos) contact.photo = await fetchPhoto(this.options, address);
    // A list that brought no token is left out of the state, so a run that starts from this state
    // reads that list in full.
    return joinListings(
      { connections, other },
      {
        ...(connections.nextSyncToken && { connectionsToken: connections.nextSyncToken }),
        ...(other.nextSyncToken && { otherToken: other.nextSyncToken }),
      },
    );
  }

  private async list(collection: Collection, token: string, syncToken?: string): Promise<CollectionListing> {
    const { path, responseKey } = COLLECTIONS[collection];
    const found = emptyListing(false);
    // Each further page is requested from this same address plus its page token, so the query
    // stays the same and page tokens don't pile up.
    const start =
      `${BASE}${path}&pageSize=1000&requestSyncToken=true` +
      (syncToken ? `&syncToken=${encodeURIComponent(syncToken)}` : "");
    let url = start;
    for (let page = 0; page < PAGES_MAX; page++) {
      const { status, body } = await getJson(this.options, url, token);
      // Drops what was read so far and starts over without the sync token. The second call has
      // none, so it can't end up here again.
      if (syncToken && isExpired(status, body)) return this.list(collection, token);
      if (status !== 200) throw refusal(collection, status, body);
      for (const person of asObjects(body[responseKey])) addPerson(found, person, collection);
      // A page without a sync token must not erase one that came earlier.
      found.nextSyncToken = asText(body.nextSyncToken) || found.nextSyncToken;
      const next = asText(body.nextPageToken);
      if (!next) return { ...found, isFullListing: !syncToken };
      url = `${start}&pageToken=${encodeURIComponent(next)}`;
    }
    // Reached when the page limit runs out before the list does. The listing stays marked as not
    // full, so contacts on the unread pages aren't taken for deleted.
    return found;
  }
}

const errorIn = (body: Json) => JSON.stringify(body.error ?? "");

const isExpired = (status: number, body: Json) =>
  status === 410 || (status === 400 && /EXPIRED_SYNC_TOKEN|sync token/i.test(errorIn(body)));

/**
 * The error type decides what happens next: for the other contacts, sync catches a scope error and
 * goes on, while a status such as 500 ends the run for either list.
 */
function refusal(collection: Collection, status: number, body: Json): Error {
  if (status !== 401 && status !== 403) return new ContactsApiError("Google People API", status);
  const isScope = collection === "other" && /PERMISSION_DENIED|insufficient/i.test(errorIn(body));
  return new ContactsScopeError(
    isScope && status === 403
      ? "Other contacts need the contacts.other.readonly scope."
      : "Google did not allow reading contacts.",
  );
}

function addPerson(found: CollectionListing, person: Json, collection: Collection): void {
  // A deleted person is still listed, with this mark, and must not be stored as a contact again.
  if (asObject(person.metadata).deleted === true) {
    const id = asText(person.resourceName);
    if (id) found.deletes.push(id);
    return;
  }
  const contact = googlePerson(person, collection);
  if (!contact) return;
  found.upserts.push(contact);
  const photo = googlePhotoUrl(person);
  if (photo) found.photos.push([contact, photo]);
}

function googlePerson(person: Json, collection: Collection): ContactInput | null {
  const sourceId = asText(person.resourceName);
  if (!sourceId) return null;
  const names = asObjects(person.names);
  // Prefers the name marked as primary, then the first one; with no names at all, the empty object
  // makes the name an empty string.
  const name = names.find(({ metadata }) => asObject(metadata).primary === true) ?? names[0] ?? {};
  const parts = [asText(name.givenName), asText(name.familyName)].filter((part) => part).join(" ");
  return {
    sourceId,
    collection,
    etag: asText(person.etag) || null,
    name: asText(name.displayName) || parts,
    emails: asObjects(person.emailAddresses).map(({ value }) => asText(value)),
    phones: asObjects(person.phoneNumbers).map(({ value }) => asText(value)),
    company: asText(asObjects(person.organizations)[0]?.name),
    photo: null,
  };
}

/** The contact's own photo in a small size, not the initial that is shown as a placeholder. */
function googlePhotoUrl(person: Json): string | null {
  const photo = asObjects(person.photos).find(
    ({ default: isDefault, url }) => isDefault !== true && asText(url),
  );
  const url = asText(photo?.url);
  if (!url) return null;
  // An ending such as "=s100" becomes "=s96-c", and an address without "=" gets that ending added.
  // One with "=" but another ending stays as it is.
  return url.includes("=") ? url.replace(/=s\d+(?:-c)?$/, "=s96-c") : `${url}=s96-c`;
}
