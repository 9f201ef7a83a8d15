import { afterEach, beforeEach, describe, expect, test } from "vitest";
import { aMailStore } from "../../../test/fixtures/mailStore";
import { anAccount } from "../../../test/fixtures/records";
import { type WebAnswer, type WebCall, WebService } from "../../../test/fixtures/webService";
import type { Account } from "../../common/records/accounts";
import type { ContactSyncStatus } from "../../common/records/contacts";
import type { MailDb } from "../../core/mailDb";
import { ContactSyncEngine } from "./contactSyncEngine";

/** Fakes the providers: answers every request by its path and query. */
let answer: (url: URL, call: WebCall) => WebAnswer;
let cloud: WebService;
let db: MailDb;
let engine: ContactSyncEngine;
let online: boolean;
const statuses: ContactSyncStatus[] = [];

beforeEach(async () => {
  cloud = await new WebService((call) => answer(new URL(call.path, "http://cloud"), call)).start();
  db = aMailStore().db;
  online = true;
  statuses.length = 0;
  engine = new ContactSyncEngine({
    db,
    isOnline: () => online,
    oauthConfigured: (source) => source !== "microsoft" || db.getKv("microsoft", true),
    accessToken: async () => "token",
    password: () => "secret",
    onChanged: () => {},
    onStatus: (status) => statuses.push(status),
    fetch: (address, options) => {
      const { pathname, search } = new URL(String(address));
      return fetch(`${cloud.url}${pathname}${search}`, options);
    },
  });
});
afterEach(() => {
  engine.stop();
  cloud.close();
  db.close();
});

const signedIn = (provider: "gmail" | "microsoft"): Account => {
  const account = anAccount("me", { provider, authKind: "oauth" });
  db.upsertAccount(account);
  return account;
};
const names = async () =>
  (await db.book.exportVcf()).map((card) => /^FN:(.*)$/m.exec(card)![1]!.trim()).sort();

describe("Google", () => {
  const person = (id: string, name: string, more = {}) => ({
    resourceName: id,
    names: [{ displayName: "Other" }, { metadata: { primary: true }, displayName: name }],
    emailAddresses: [{ value: `${id}@x.org` }],
    ...more,
  });

  test("pages, changes, and an expired token that leads to a full sync", async () => {
    const account = signedIn("gmail");
    let people = [
      person("a", "Ann", { photos: [{ url: "https://pictures/ann=s100" }] }),
      person("b", "Ben"),
      person("c", "Cid"),
    ];
    let token = "first";
    answer = (url, { headers }) => {
      if (url.pathname.startsWith("/ann"))
        return url.pathname === "/ann=s96-c"
          ? { headers: { "content-type": "image/png" }, body: "png" }
          : { status: 404 };
      expect(headers.authorization).toBe("Bearer token");
      if (url.pathname === "/v1/otherContacts")
        return { status: 403, body: { error: { status: "PERMISSION_DENIED" } } };
      expect(url.searchParams.get("pageSize")).toBe("1000");
      const known = url.searchParams.get("syncToken");
      if (known && known !== token) {
        return { status: 400, body: { error: { details: [{ reason: "EXPIRED_SYNC_TOKEN" }] } } };
      }
      if (known) {
        const gone = { resourceName: "b", metadata: { deleted: true } };
        return { body: { connections: [person("a", "Anna"), gone], nextSyncToken: token } };
      }
      const page = Number(url.searchParams.get("pageToken") ?? 0);
      const isLast = page === people.length - 1;
      return {
        body: {
          connections: [people[page]],
          ...(isLast ? { nextSyncToken: token } : { nextPageToken: String(page + 1) }),
        },
      };
    };
    expect(await engine.sync(account)).toMatchObject({ source: "google", state: "ok", count: 3 });
    expect(db.book.suggest("ann")[0]?.photo).toBe(`data:image/png;base64,${btoa("png")}`);
    await engine.sync(account);
    expect(await names()).toEqual(["Anna", "Cid"]);

    token = "second";
    people = [person("d", "Dan")];
    await engine.sync(account);
    expect(await names()).toEqual(["Dan"]);
  });

  test("a refusal asks for a new sign-in, but a rate limit doesn't", async () => {
    const account = signedIn("gmail");
    answer = () => ({ status: 429 });
    expect(await engine.sync(account)).toMatchObject({ state: "error", error: "server" });
    answer = () => ({ status: 403 });
    expect(await engine.sync(account)).toMatchObject({ state: "needs-signin", error: "scope" });
    expect(engine.due([account], Date.now() + 7 * 3_600_000)).toEqual([]);
  });
});

test("Microsoft: an expired delta link leads to a full sync", async () => {
  const account = signedIn("microsoft");
  let delta = "1";
  let contacts: unknown[] = [
    { id: "a", displayName: "Ann", homePhones: ["1"], emailAddresses: [{ address: "a@x.org" }] },
    { id: "b", givenName: "Ben", surname: "Lund" },
  ];
  answer = (url) => {
    if (url.pathname.endsWith("$value")) return { status: 404 };
    if (url.pathname === "/v1.0/me/people") {
      const of = (id: string, kind: string) => ({
        id,
        displayName: `${kind} ${id}`,
        personType: { class: kind, subclass: "OrganizationUser" },
        scoredEmailAddresses: [{ address: `${id}@x.org` }],
      });
      return { body: { value: [of("p", "Person"), of("r", "Room")] } };
    }
    const known = url.searchParams.get("state");
    if (known && known !== delta) return { status: 410 };
    const link = `https://graph/v1.0/me/contacts/delta?state=${delta}`;
    return { body: { value: known ? [{ id: "a", "@removed": {} }] : contacts, "@odata.deltaLink": link } };
  };
  await engine.sync(account);
  expect(await names()).toEqual(["Ann", "Ben Lund", "Person p"]);
  await engine.sync(account);
  expect(await names()).toEqual(["Ben Lund", "Person p"]);
  delta = "2";
  contacts = [{ id: "c", displayName: "Cid" }];
  await engine.sync(account);
  expect(await names()).toEqual(["Cid", "Person p"]);
});

describe("when accounts are synced", () => {
  test("never with a password at Google or Microsoft; without a client their sign-in isn't offered", async () => {
    const google = anAccount("me", { email: "me@gmail.com" });
    expect(await engine.sync(google)).toMatchObject({ state: "needs-signin", error: "unsupported-google" });
    db.setKv("microsoft", false);
    expect(engine.status(signedIn("microsoft"))).toMatchObject({
      state: "unavailable",
      error: "oauth-unavailable",
    });
  });

  test("every six hours; after an outage at once, and not while there is no network", async () => {
    const account = signedIn("gmail");
    answer = () => ({ body: {} });
    online = false;
    engine.syncDueAccounts([account]);
    expect(statuses).toEqual([]);
    online = true;
    db.book.setSync("me", "google", { lastSyncAt: new Date().toISOString(), lastError: "network" });
    engine.syncDueAccounts([account]);
    expect(statuses).toEqual([]);
    engine.syncDueAccounts([account], { afterOutage: true });
    expect(statuses).toMatchObject([{ state: "syncing" }]);
    const [first, second] = [engine.sync(account), engine.sync(account)];
    expect(second).toBe(first);
    expect(await first).toMatchObject({ state: "ok", error: null });
  });
});
