/*
 * Exercises the CardDAV code from start addresses to book changes, with mocked DNS lookups and a
 * fake `fetch` in place of a network. `connection` wraps a fake `fetch` in a real `DavConnection`,
 * so redirects, password rules and XML parsing run as they do in use. The mocks are reset after
 * each test, so a test that looks up DNS names must set its own answers.
 */
import { afterEach, describe, expect, test, vi } from "vitest";
import { CardDavClient } from "./cardDavClient";
import { DavConnection } from "./davConnection";
import { parseMultistatus } from "./multistatus";
import { carddavSrv, findCardDavEndpoints, parentDomain } from "./startAddresses";
import { parseXml, textOf } from "./xml";

/**
 * `vi.mock` is moved above the imports, so the object it returns has to be hoisted as well.
 */
const dns = vi.hoisted(() => ({ resolveSrv: vi.fn(), resolveTxt: vi.fn() }));
vi.mock("node:dns/promises", () => dns);
afterEach(() => vi.resetAllMocks());

const connection = (answer: typeof fetch, isTrustedHost = (_host: string) => true) =>
  new DavConnection({ username: "a", password: "b", fetch: answer, isTrustedHost });

describe("finding address books", () => {
  const srv = (name: string, priority: number, weight: number, port = 443) => ({
    name,
    priority,
    weight,
    port,
  });

  // `host.example` counts as the account's own through its mail server. `other.co.th` shares only
  // the public suffix with `firm.co.th`, so it is dropped despite its priority of 0. The rest are
  // sorted by lowest priority, then highest weight: 20 comes before 5.
  test("the DNS may only name servers of the account's own domains", async () => {
    dns.resolveSrv.mockResolvedValue([
      srv("b.firm.co.th", 10, 5, 8443),
      srv("a.firm.co.th", 10, 20),
      srv("dav.evil.example", 0, 0),
      srv("other.co.th", 0, 0),
      srv("dav.host.example", 0, 0),
    ]);
    dns.resolveTxt.mockResolvedValue([["v=1", "path=dav/"]]);
    expect(await carddavSrv("firm.co.th", "imap.host.example")).toEqual([
      "https://dav.host.example/dav/",
      "https://a.firm.co.th/dav/",
      "https://b.firm.co.th:8443/dav/",
    ]);
    // A failed lookup means no candidates, not an error.
    dns.resolveSrv.mockRejectedValue(new Error("ENOTFOUND"));
    expect(await carddavSrv("firm.co.th")).toEqual([]);
  });

  // The first label is dropped only while a registrable domain remains, so `firm.co.th` stays
  // whole. An IP address has no parent.
  test.each([
    ["192.168.1.5", null],
    ["firm.co.th", "firm.co.th"],
    ["mail.firm.co.th", "firm.co.th"],
    ["imap.eu.host.example", "eu.host.example"],
  ])("the parent of %s is %s", (host, parent) => expect(parentDomain(host)).toBe(parent));

  test("the user's own address first, then the provider's; without one, the domain's too", async () => {
    dns.resolveSrv.mockResolvedValue([]);
    const given = await findCardDavEndpoints(
      "a@firm.example",
      "imap.mail.me.com",
      "https://dav.firm.example",
    );
    expect(given.candidates).toEqual([
      "https://dav.firm.example/.well-known/carddav",
      "https://dav.firm.example/",
      "https://contacts.icloud.com/",
    ]);
    expect((await findCardDavEndpoints("a@firm.example", "imap.host.example")).candidates).toEqual([
      "https://firm.example/.well-known/carddav",
      "https://host.example/.well-known/carddav",
      "https://imap.host.example/.well-known/carddav",
    ]);
  });

  // The mail host and the host named by the DNS get the password, but the bare `firm.example`,
  // which is only a guess, doesn't. An address typed by the user covers its whole parent domain,
  // hence `books.host.example`, and replaces the DNS result. This computer isn't trusted even as
  // the mail host.
  test.each([
    ["imap.firm.example", null, ["imap.firm.example", "srv.firm.example"]],
    ["imap.firm.example", "https://dav.host.example/", ["imap.firm.example", "books.host.example"]],
    ["imap.mail.me.com", null, ["srv.firm.example", "p01-contacts.icloud.com"]],
    ["127.0.0.1", null, ["srv.firm.example"]],
  ])("the hosts that get the password, with mail at %s and the address %s", async (imap, given, wanted) => {
    dns.resolveSrv.mockResolvedValue([srv("srv.firm.example", 0, 0)]);
    dns.resolveTxt.mockResolvedValue([]);
    const { isTrustedHost } = await findCardDavEndpoints("a@firm.example", imap, given);
    const hosts = ["", "www.", "imap.", "dav.", "srv."].map((name) => `${name}firm.example`);
    expect(
      [...hosts, "books.host.example", "p01-contacts.icloud.com", "127.0.0.1"].filter(isTrustedHost),
    ).toEqual(wanted);
  });
});

test("answers parse the same with any prefixes and addresses, and malformed ones don't block", async () => {
  // The `>` in the comment and the `/>` in the attribute must not end a tag early. `&constructor;`
  // is no XML entity but a name that plain objects inherit, so it must stay as text.
  const answer = (p: string, href: string) =>
    `<?xml version="1.0"?><!-- > --><${p}multistatus xmlns:d="DAV:"><${p}response a="/>"><${p}href>${href}</${p}href>
     <${p}propstat><${p}prop><${p}getetag>&quot;1&#x26;&constructor;</${p}getetag></${p}prop>
     <${p}status>HTTP/1.1 200 OK</${p}status></${p}propstat></${p}response><${p}sync-token>t</${p}sync-token></${p}multistatus>`;
  // An absolute path and a relative one must give the same address. The key is decoded, so
  // differently encoded forms of a path match.
  for (const [prefix, href] of [
    ["", "/book/a%20b"],
    ["D:", "a%20b"],
  ] as const) {
    const { responses, syncToken } = await parseMultistatus(answer(prefix, href), "https://x.org/book/");
    expect(syncToken).toBe("t");
    expect(responses).toMatchObject([{ href: "https://x.org/book/a%20b", key: "/book/a b", status: 200 }]);
    expect(textOf(responses[0]!.props!.children[0])).toBe('"1&&constructor;');
  }
  const began = performance.now();
  // Unclosed, mismatched and unfinished tags. A parser that searched all open tags for each
  // closing one would need about 10 billion steps and miss the time limit.
  await parseXml("<a>".repeat(100_000) + "</b>".repeat(100_000) + "<a '".repeat(50_000));
  expect(performance.now() - began).toBeLessThan(5000);
});

test("an answer of tiny elements, or endless pages of cards, fails before memory runs out", async () => {
  await expect(parseXml("<a/>".repeat(2_000_000))).rejects.toThrow("too many");

  let pages = 0;
  // Each page has new cards, a new token and a 507, so the listing never ends by itself. Ten pages
  // reach exactly 200,000 cards, which is still allowed; the eleventh exceeds the limit.
  const fetch = async () => {
    pages++;
    const cards = Array.from(
      { length: 20_000 },
      (_, n) => `<response><href>/b/${pages}-${n}</href></response>`,
    );
    const own = "<response><href>/b/</href><status>HTTP/1.1 507 more</status></response>";
    const body = `<multistatus>${own}${cards.join("")}<sync-token>${pages}</sync-token></multistatus>`;
    return new Response(body, { status: 207 });
  };
  const client = new CardDavClient(connection(fetch));
  await expect(client.syncCollection("https://x.org/b/", "")).rejects.toThrow("too many");
  expect(pages).toBeLessThan(15);
});

test("redirects carry the password only to trusted hosts, never unencrypted or to this computer", async () => {
  const asked: [string, boolean][] = [];
  // From `firm.co.th/` the chain leads to the trusted `dav` host, on to `www`, and back to `dav`
  // without encryption. From `/home` it leads to a port on this computer.
  const places: Record<string, string> = {
    "https://firm.co.th/home": "http://127.0.0.1:631/",
    "https://firm.co.th/": "https://dav.firm.co.th/",
    "https://dav.firm.co.th/": "https://www.firm.co.th/",
    "https://www.firm.co.th/": "http://dav.firm.co.th/",
  };
  const dav = connection(
    async (address, options) => {
      asked.push([String(address), new Headers(options?.headers).has("authorization")]);
      return new Response(null, { status: 302, headers: { location: places[String(address)]! } });
    },
    (host) => host === "dav.firm.co.th",
  );
  await expect(dav.request("PROPFIND", "https://firm.co.th/")).rejects.toThrow(
    "CardDAV needs an HTTPS server",
  );
  await expect(dav.request("PROPFIND", "https://firm.co.th/home")).rejects.toThrow("into this computer");
  // Refused addresses are absent because the check comes before the request. The password is sent
  // to `dav` and left out again at the next host.
  expect(asked).toEqual([
    ["https://firm.co.th/", false],
    ["https://dav.firm.co.th/", true],
    ["https://www.firm.co.th/", false],
    ["https://firm.co.th/home", false],
  ]);
});

test.each([
  ["a plain web site", 404, {}, "carddav-not-found"],
  ["a web site behind a password", 401, {}, "carddav-not-found"],
  ["a server that says it has address books", 401, { dav: "1, addressbook" }, "carddav-unconfirmed"],
  ["a server that answers without a password", 207, {}, "carddav-unconfirmed"],
])("a guessed host is offered only when it looks like CardDAV: %s", async (_, status, headers, code) => {
  // The same answer serves the first request and the OPTIONS request that follows a 401 at the
  // well-known address. There the `dav` header decides; a 207 is enough by itself.
  const dav = connection(
    async () => new Response("", { status, headers }),
    () => false,
  );
  const found = new CardDavClient(dav).discover(["https://firm.example/.well-known/carddav"]);
  await expect(found).rejects.toMatchObject({ code });
});

describe("changes to a book", () => {
  const found = (href: string, status: number, etag = "") =>
    `<response><href>${href}</href>${
      status === 200
        ? `<propstat><prop><getetag>${etag}</getetag></prop><status>HTTP/1.1 200 OK</status></propstat>`
        : `<status>HTTP/1.1 ${status} x</status>`
    }</response>`;
  const answering = (...answers: [status: number, body: string][]) => {
    const fetch = async () => {
      // The last answer stays in the list and is repeated for any further requests.
      const [status, body] = answers.length > 1 ? answers.shift()! : answers[0]!;
      return new Response(status === 207 ? `<multistatus>${body}</multistatus>` : body, { status });
    };
    return new CardDavClient(connection(fetch));
  };
  const book = { href: "https://x.org/b/", ctag: "c2", syncToken: "t2", supportsSync: true };
  const known = new Map([
    ["/b/1", "1"],
    ["/b/2", "2"],
  ]);

  // Card 1 is gone on the first page and back with a new etag on the second, so it is fetched.
  // Card 2 goes the other way and is deleted.
  test("across pages, the last entry for a card wins", async () => {
    const client = answering(
      [207, `${found("/b/", 507)}${found("/b/1", 404)}${found("/b/2", 200, "2")}<sync-token>t1</sync-token>`],
      [207, `${found("/b/1", 200, "new")}${found("/b/2", 404)}<sync-token>t2</sync-token>`],
    );
    expect(await client.syncBook(book, { syncToken: "t0", ctag: null }, known)).toEqual({
      wanted: ["https://x.org/b/1"],
      deletes: ["/b/2"],
      syncToken: "t2",
      ctag: "c2",
    });
  });

  test("a refused token starts over: unlisted cards are deleted, unless the list was cut short", async () => {
    // The body names the sync token, which marks this 403 as a refused token rather than a missing
    // permission.
    const refused: [number, string] = [403, "<valid-sync-token/>"];
    const whole = answering(refused, [207, found("/b/1", 200, "1")]);
    // Card 1 still has etag 1, so nothing is fetched; card 2 is missing from a complete list.
    expect(await whole.syncBook(book, { syncToken: "old", ctag: null }, known)).toMatchObject({
      wanted: [],
      deletes: ["/b/2"],
    });
    let page = 0;
    const endless = new CardDavClient(
      connection(async () => {
        const body = `${found("/b/", 507)}<sync-token>${page++}</sync-token>`;
        return new Response(`<multistatus>${body}</multistatus>`, { status: 207 });
      }),
    );
    // The tokens count from 0, so the fiftieth and last page carries 49. Neither known card was
    // listed, yet none is deleted, because the list was cut.
    expect(await endless.syncBook(book, {}, known)).toMatchObject({ deletes: [], syncToken: "49" });
  });

  test("a list that can't be fetched deletes nothing", async () => {
    // The 405 makes the client give up on the change report and list the book instead. That
    // listing fails as a whole here, and for a single card below; both must throw before any
    // deletions are worked out.
    await expect(answering([405, ""], [500, ""]).syncBook(book, {}, known)).rejects.toThrow("500");
    const one = `${found("/b/1", 200, "1")}${found("/b/2", 500)}`;
    await expect(answering([405, ""], [207, one]).syncBook(book, {}, known)).rejects.toThrow("500");
  });
});
