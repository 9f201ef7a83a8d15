/*
 * Builds one sync result from two Microsoft Graph lists that work differently. Contacts come as a
 * delta listing, whose closing link is the only state kept between runs; people have no such link
 * and are read afresh each time. Contacts are read first, because an expired link restarts the
 * whole sync before anything else has been requested. Photos are fetched last and set on the
 * contacts already in the result.
 */
import { uniqueEmails } from "../../../common/addresses";
import type { ContactInput, GraphSyncState } from "../../../common/records/contacts";
import { ContactsApiError, ContactsScopeError } from "../failures";
import { type CloudSyncResult, type CollectionListing, emptyListing, joinListings } from "./cloudSync";
import {
  asObject,
  asObjects,
  asText,
  asTexts,
  type CloudOptions,
  fetchPhoto,
  getJson,
  type Json,
} from "./requests";

const PAGES_MAX = 500;
const PEOPLE_PAGES = 5;
const PHOTOS_MAX = 100;
const BASE = "https://graph.microsoft.com/v1.0";
const CONTACTS =
  "/me/contacts/delta?$select=displayName,givenName,surname,emailAddresses,mobilePhone,businessPhones,homePhones,companyName";
const PEOPLE =
  "/me/people?$top=100&$select=id,displayName,scoredEmailAddresses,companyName,phones,personType";

/** Reads the contacts of a Microsoft account, and the people that the service ranks as close to it. */
export class MicrosoftGraphClient {
  constructor(private readonly options: CloudOptions) {}

  async sync(previous: GraphSyncState): Promise<CloudSyncResult<GraphSyncState>> {
    const token = await this.options.getToken();
    // Null comes back only if a delta link was given, so the restart with an empty state happens
    // at most once.
    const contacts = await this.listContacts(token, previous.contactsDelta);
    // The earlier run's delta link has expired, so list everything again.
    if (!contacts) return this.sync({});
    const people = await this.listPeople(token);
    // Photos need the access token here, and each one costs a request. A contact without a picture
    // simply keeps null.
    for (const [contact, address] of contacts.photos.slice(0, PHOTOS_MAX)) {
      contact.photo = await fetchPhoto(this.options, address, token);
    }
    const { nextSyncToken } = contacts;
    return joinListings({ contacts, people }, { ...(nextSyncToken && { contactsDelta: nextSyncToken }) });
  }

  private async listContacts(token: string, delta?: string): Promise<CollectionListing | null> {
    const { options } = this;
    const found = emptyListing(false);
    // The stored delta link is a complete address with its own query, so it replaces the first
    // page's address as a whole.
    let url = delta ?? BASE + CONTACTS;
    for (let page = 0; page < PAGES_MAX; page++) {
      const { status, body } = await getJson(options, url, token, { prefer: "odata.maxpagesize=200" });
      // Has to come before the status checks below, which would turn an expired link into an error
      // instead of a fresh listing.
      if (delta && isExpired(status, body)) return null;
      if (status === 401 || status === 403) {
        throw new ContactsScopeError("Microsoft did not allow reading contacts.");
      }
      if (status !== 200) throw new ContactsApiError("Microsoft Graph", status);
      for (const entry of asObjects(body.value)) {
        const id = asText(entry.id);
        if (!id) continue;
        // A removed entry is only a notice of deletion; converting it would store an empty contact
        // under its id.
        if (entry["@removed"]) {
          found.deletes.push(id);
          continue;
        }
        const contact = toContact(entry, id);
        found.upserts.push(contact);
        // The selected fields don't tell whether a contact has a photo, so an address is noted for
        // each one.
        found.photos.push([contact, `${BASE}/me/contacts/${encodeURIComponent(id)}/photo/$value`]);
      }
      found.nextSyncToken = asText(body["@odata.deltaLink"]) || found.nextSyncToken;
      url = asText(body["@odata.nextLink"]);
      // No next link means the last page. Only a run without a delta link has then seen the whole
      // list, so only then does absence mean deletion.
      if (!url) return { ...found, isFullListing: !delta };
    }
    // The page limit was hit, so the listing stays marked as not full and nothing unread counts as
    // deleted.
    return found;
  }

  private async listPeople(token: string): Promise<CollectionListing> {
    // Counts as full even when the page limit cuts it off: at most 5 pages of 100 are asked for,
    // and whoever is no longer among them counts as gone.
    const found = emptyListing(true);
    let url = BASE + PEOPLE;
    for (let page = 0; url && page < PEOPLE_PAGES; page++) {
      const { status, body } = await getJson(this.options, url, token);
      // Unlike with contacts, a refusal doesn't end the run. The empty listing is not full, so
      // stored people are kept.
      if (status === 401 || status === 403) return emptyListing(false);
      if (status !== 200) throw new ContactsApiError("Microsoft Graph", status);
      found.upserts.push(...asObjects(body.value).flatMap(toPerson));
      url = asText(body["@odata.nextLink"]);
    }
    return found;
  }
}

const isExpired = (status: number, body: Json) =>
  status === 410 ||
  (status === 400 && /syncStateNotFound|resyncRequired|SyncStateInvalid/i.test(JSON.stringify(body)));

function toContact(entry: Json, id: string): ContactInput {
  // Empty parts are dropped first, so a lone surname gets no leading space.
  const parts = [asText(entry.givenName), asText(entry.surname)].filter((part) => part).join(" ");
  return {
    sourceId: id,
    collection: "contacts",
    etag: asText(entry["@odata.etag"]) || null,
    name: asText(entry.displayName) || parts,
    emails: asObjects(entry.emailAddresses).map(({ address }) => asText(address)),
    phones: [asText(entry.mobilePhone), ...asTexts(entry.businessPhones), ...asTexts(entry.homePhones)],
    company: asText(entry.companyName),
    photo: null,
  };
}

const KNOWN_PEOPLE = /OrganizationUser|PersonalContact|ImplicitContact|Guest/i;

/** Rooms, groups and people without an address are left out. */
function toPerson(entry: Json): ContactInput[] {
  const type = asObject(entry.personType);
  const emails = uniqueEmails(asObjects(entry.scoredEmailAddresses).map(({ address }) => asText(address)));
  const id = asText(entry.id);
  // A missing class or subclass counts in the entry's favour. Class "Group" is refused, and so is
  // class "Person" with a subclass that the pattern doesn't know, such as "Room".
  const isPerson =
    (asText(type.class) || "Person") === "Person" &&
    (!asText(type.subclass) || KNOWN_PEOPLE.test(asText(type.subclass)));
  if (!id || !isPerson || emails.length === 0) return [];
  // The prefix keeps these ids apart from those of the contacts list, which are stored unchanged.
  return [
    {
      sourceId: `people:${id}`,
      collection: "people",
      etag: null,
      name: asText(entry.displayName),
      emails,
      phones: asObjects(entry.phones).flatMap(({ number }) => asText(number) || []),
      company: asText(entry.companyName),
      photo: null,
    },
  ];
}
