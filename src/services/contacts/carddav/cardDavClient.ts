/*
 * Finds an account's address books, works out which cards changed, and downloads cards. `discover`
 * leads to `listBooks`; a listed book then goes to `syncBook`, which prefers the server's own
 * change report and otherwise compares a full listing. The caller passes in the stored sync state
 * and etags, because the client remembers nothing between calls. Addresses from `wanted` can then
 * go to `multiget`. Cards are matched by key but requested by address.
 */
import { escapeTextContent } from "../../../common/escapeHtml";
import { chunk } from "../../../core/bulk/bulkOps";
import {
  CardDavAuthError,
  CardDavNotFoundError,
  CardDavUnconfirmedError,
  ContactsApiError,
  errorCode,
} from "../failures";
import { type DavConnection, davBody, type MultistatusReply } from "./davConnection";
import { hrefKey } from "./multistatus";
import { findElement, textOf, type XmlNode } from "./xml";

/**
 * When this many pages aren't enough, the sync stops with `isCut` set and the last token, from
 * which a later sync can go on.
 */
const PAGES_MAX = 50;
const CARDS_BATCH = 50;
/** The limit for a whole book. */
const CARDS_MAX = 200_000;

export interface BookSyncState {
  syncToken: string | null;
  ctag: string | null;
}

export interface AddressBookInfo extends BookSyncState {
  href: string;
  supportsSync: boolean;
}

/** The changes to a book; `wanted` names the cards to fetch. */
export interface BookChanges extends BookSyncState {
  /**
   * These are addresses, whereas `deletes` holds keys.
   */
  wanted: string[];
  /** Keys of cards that are gone. */
  deletes: string[];
}

interface ListedCard {
  href: string;
  /**
   * Null when the server gave none; such a card counts as changed whenever it is listed.
   */
  etag: string | null;
}

export interface FetchedCard extends ListedCard {
  vcard: string;
}

interface SyncCollectionResult {
  /** The last reported state of each card, by key; null for a deleted card. */
  cards: Map<string, ListedCard | null>;
  token: string | null;
  /** The server had more changes to report. */
  isCut: boolean;
}

const hrefIn = (props: XmlNode | null | undefined, name: string) =>
  textOf(findElement(findElement(props, name), "href"));
const etagOf = (props: XmlNode | null) => textOf(findElement(props, "getetag")) || null;
const isBook = (props: XmlNode | null) =>
  findElement(findElement(props, "resourcetype"), "addressbook") !== undefined;
const isCard = (text: string) => text.includes("BEGIN:VCARD");

/** Reads the address books of one account. It never changes anything on the server. */
export class CardDavClient {
  constructor(private readonly dav: DavConnection) {}

  /** Uses the first start address that leads to address books. */
  async discover(candidates: readonly string[]): Promise<{ home: string; books: AddressBookInfo[] }> {
    const failures: unknown[] = [];
    for (const candidate of candidates) {
      // `void` turns a failure into undefined, so the loop moves on and the error is weighed only
      // after the last candidate.
      const found = await this.discoverAt(candidate).catch((error) => void failures.push(error));
      if (found) return found;
    }
    // A server that the user can confirm comes before a refused password, and that before a bad
    // answer, wherever they stood in the list.
    const unconfirmed = failures.find((error) => error instanceof CardDavUnconfirmedError);
    const refusal = failures.find((error) => error instanceof CardDavAuthError);
    const badAnswer = failures.find((error) => error instanceof ContactsApiError);
    // A candidate that answered without books adds no failure. With three candidates, two network
    // errors and one such answer, 2 is not 3, so the result is "not found" rather than a
    // connection error.
    const isOffline = failures.length === candidates.length && failures.every(isConnectionFailure);
    throw unconfirmed ?? refusal ?? badAnswer ?? (isOffline ? failures[0] : new CardDavNotFoundError());
  }

  private async discoverAt(candidate: string) {
    // One request covers three cases: the address is a book itself, names the home of the books,
    // or names a principal that has to be asked for the home.
    const probe = await this.dav.propfind(
      candidate,
      "<d:current-user-principal/><card:addressbook-home-set/><d:resourcetype/>",
      "0",
    );
    const props = probe.responses[0]?.props;
    if (!props) return null;
    if (isBook(props)) return this.booksAt(probe.url, "0");
    const home = hrefIn(props, "addressbook-home-set");
    // The home is often just a path, so it is resolved against the address reached after
    // redirects, not against the candidate.
    if (home) return this.booksAt(new URL(home, probe.url).href, "1");

    const principal = hrefIn(props, "current-user-principal");
    if (!principal) return null;
    const address = new URL(principal, probe.url).href;
    const lookup = await this.dav.propfind(address, "<card:addressbook-home-set/>", "0");
    const homeOfPrincipal = hrefIn(lookup.responses[0]?.props, "addressbook-home-set");
    return homeOfPrincipal ? this.booksAt(new URL(homeOfPrincipal, lookup.url).href, "1") : null;
  }

  private async booksAt(home: string, depth: "0" | "1") {
    const books = await this.listBooks(home, depth);
    // A home without books counts as nothing found, so `discover` tries the next candidate.
    return books.length > 0 ? { home, books } : null;
  }

  /** Some servers read a whole book to compute its sync token and ctag, so these can be left out. */
  async listBooks(
    url: string,
    depth: "0" | "1" = "1",
    { withSyncState = true } = {},
  ): Promise<AddressBookInfo[]> {
    const syncProps = withSyncState ? "<d:displayname/><cs:getctag/><d:sync-token/>" : "";
    const props = `<d:resourcetype/>${syncProps}<d:supported-report-set/>`;
    const { responses } = await this.dav.propfind(url, props, depth);
    // A book that the server can't read just now is not gone.
    failIfBroken(responses);
    return responses
      .filter(({ props }) => isBook(props))
      .map(({ href, props }) => {
        const syncToken = textOf(findElement(props, "sync-token")) || null;
        const reports = findElement(props, "supported-report-set");
        return {
          href,
          ctag: textOf(findElement(props, "getctag")) || null,
          syncToken,
          supportsSync: syncToken !== null || findElement(reports, "sync-collection") !== undefined,
        };
      });
  }

  /** Compares a book with its stored state: `known` maps each card's key to its etag. */
  async syncBook(
    book: AddressBookInfo,
    previous: Partial<BookSyncState>,
    known: ReadonlyMap<string, string | null>,
  ): Promise<BookChanges> {
    // An empty token asks for the whole book. A stored token is tried even if the book doesn't
    // announce support.
    const token = previous.syncToken ?? "";
    const result = book.supportsSync || token ? await this.syncCollection(book.href, token) : null;
    if (result === "invalid-token") return this.syncBook(book, {}, known);
    if (result) {
      const { cards, isCut } = result;
      // With a token, only cards reported as gone are deleted. Without one, the answer is a full
      // list, so a known card that isn't in it is gone: with 1 and 2 known and only 1 listed, 2 is
      // deleted. A list that was cut short proves nothing about absent cards, so it deletes none.
      const deletes = token
        ? [...cards.keys()].filter((key) => !cards.get(key))
        : [...known.keys()].filter((key) => !cards.get(key) && !isCut);
      // Without a new token, a cut answer keeps the old one, so that the changes not yet seen are
      // reported again. Taking the book's current token there would skip them.
      const syncToken = result.token ?? (isCut ? token || null : book.syncToken);
      return { wanted: changedCards(cards, known), deletes, syncToken, ctag: book.ctag };
    }
    const syncState = { syncToken: null, ctag: book.ctag };
    // The ctag must exist: two missing ones would look equal and hide every change.
    if (book.ctag && previous.ctag === book.ctag) return { wanted: [], deletes: [], ...syncState };
    const members = await this.listMembers(book.href);
    const deletes = [...known.keys()].filter((key) => !members.has(key));
    return { wanted: changedCards(members, known), deletes, ...syncState };
  }

  /** Every card of a book, for servers that can't tell what has changed. */
  private async listMembers(book: string): Promise<Map<string, ListedCard>> {
    const response = await this.dav.propfind(book, "<d:getetag/><d:resourcetype/>", "1");
    // Any other status comes with an empty list, which would make all known cards look deleted.
    if (response.status !== 207) throw new ContactsApiError("CardDAV", response.status);
    failIfBroken(response.responses);
    const own = hrefKey(book);
    // The listing also contains the book itself and may contain nested collections; neither is a
    // card.
    const cards = response.responses.filter(
      ({ key, props }) =>
        key !== own && props && !findElement(findElement(props, "resourcetype"), "collection"),
    );
    return new Map(cards.map(({ key, href, props }) => [key, { href, etag: etagOf(props) }]));
  }

  /** The changes since the token was issued; null when the server can't report them. */
  async syncCollection(href: string, token: string): Promise<SyncCollectionResult | "invalid-token" | null> {
    const cards = new Map<string, ListedCard | null>();
    const own = hrefKey(href);
    let current = token;
    for (let page = 0; page < PAGES_MAX; page++) {
      const response = await this.dav.requestMultistatus("REPORT", href, changesBody(current), "0");
      if (response.status === 401) throw new CardDavAuthError();
      // Only a token that was sent can be refused. The same status after an empty token gives null
      // below, and `syncBook` falls back to the full listing.
      if (current && isTokenRefused(response)) return "invalid-token";
      if (response.status !== 207) return null;

      let isCut = false;
      for (const { key, href: card, status, props } of response.responses) {
        // Status 507 on the book's own entry means that more changes are waiting.
        if (key === own) isCut ||= status === 507;
        else cards.set(key, status === 404 ? null : { href: card, etag: etagOf(props) });
      }
      if (cards.size > CARDS_MAX) throw new Error("CardDAV: too many cards");
      const next = response.syncToken;
      // Without a new token, another request would bring the same page again.
      if (!isCut || !next || next === current) return { cards, token: next, isCut };
      current = next;
    }
    return { cards, token: current, isCut: true };
  }

  /** Downloads cards in batches. `missing` counts those that the server has but did not return. */
  async *multiget(
    book: string,
    hrefs: readonly string[],
  ): AsyncGenerator<{ cards: FetchedCard[]; missing: number }, void> {
    for (const part of chunk(hrefs, CARDS_BATCH)) {
      const response = await this.dav.requestMultistatus("REPORT", book, cardsBody(book, part), "1");
      if (response.status === 401) throw new CardDavAuthError();
      // A server that doesn't answer the batch request with 207 is asked for each card of the
      // batch by itself.
      yield response.status === 207 ? readCards(response, part) : await this.getEach(part);
    }
  }

  private async getEach(hrefs: readonly string[]): Promise<{ cards: FetchedCard[]; missing: number }> {
    const cards: FetchedCard[] = [];
    let missing = 0;
    for (const href of hrefs) {
      const { status, text } = await this.dav.request("GET", href);
      const isThere = status >= 200 && status < 300;
      // A card that is gone (404), or a successful answer that isn't a card, is neither returned
      // nor counted as missing.
      if (isThere && isCard(text)) cards.push({ href, etag: null, vcard: text });
      else if (!isThere && status !== 404) missing++;
    }
    return { cards, missing };
  }
}

const isConnectionFailure = (error: unknown) => errorCode(error) === "network";

/** Something that the server could not read just now must not count as gone. */
function failIfBroken(responses: MultistatusReply["responses"]): void {
  const broken = responses.find(({ status }) => status >= 500);
  if (broken) throw new ContactsApiError("CardDAV", broken.status);
}

function changedCards(
  listed: ReadonlyMap<string, ListedCard | null>,
  known: ReadonlyMap<string, string | null>,
): string[] {
  // A new card has no known etag, so it differs and is wanted. A null entry is a deleted card and
  // is skipped.
  return [...listed].flatMap(([key, card]) =>
    card && (card.etag === null || known.get(key) !== card.etag) ? [card.href] : [],
  );
}

/**
 * Some of these codes have other causes too, so the body must mention the sync token or be empty.
 */
const isTokenRefused = ({ status, text }: MultistatusReply) =>
  [400, 403, 409, 412].includes(status) && (text === "" || /sync-token/i.test(text));

const changesBody = (token: string) =>
  davBody(
    "d:sync-collection",
    `<d:sync-token>${escapeTextContent(token)}</d:sync-token><d:sync-level>1</d:sync-level><d:prop><d:getetag/></d:prop>`,
  );

function cardsBody(book: string, hrefs: readonly string[]): string {
  // The server gets only the path, escaped because it may contain `&`.
  const paths = hrefs.map((href) => `<d:href>${escapeTextContent(new URL(href, book).pathname)}</d:href>`);
  return davBody(
    "card:addressbook-multiget",
    `<d:prop><d:getetag/><card:address-data/></d:prop>${paths.join("")}`,
  );
}

function readCards({ responses }: MultistatusReply, wanted: readonly string[]) {
  const cards: FetchedCard[] = [];
  const answered = new Set<string>();
  for (const { key, href, status, props } of responses) {
    // A card with an error other than 404 stays unanswered. If three are wanted and the server
    // sends one card, one 404 and one 500, `missing` is 1.
    if (status >= 400 && status !== 404) continue;
    answered.add(key);
    const vcard = findElement(props, "address-data")?.text ?? "";
    if (isCard(vcard)) cards.push({ href, etag: etagOf(props), vcard });
  }
  return { cards, missing: wanted.filter((href) => !answered.has(hrefKey(href))).length };
}
