import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { TestEngine } from "../../../test/fixtures/engine";
import { anAccount } from "../../../test/fixtures/records";
import { aCard, Radicale, standBefore } from "../../../test/servers/radicale";

vi.mock("node:dns/promises", async (original) => ({
  ...(await original<object>()),
  resolveSrv: async () => [],
}));

let radicale: Radicale;
let program: TestEngine;

beforeEach(async () => {
  radicale = await Radicale.start({
    ann: aCard("ann", "Ann", "ann@x.org"),
    ben: aCard("ben", "Ben", "ben@x.org"),
    cid: aCard("cid", "Cid", "cid@x.org"),
  });
  program = new TestEngine();
  const { email, password } = radicale.user;
  program.store.upsertAccount(anAccount("me", { email }));
  program.secrets.set("account:me", password);
});
afterEach(async () => {
  vi.unstubAllGlobals();
  await program.close();
  await radicale.stop();
});

const sync = async () => (await program.engine.contacts.syncNow("me"))[0]!;
const people = async () =>
  (await program.store.book.exportVcf()).map((card) => /^FN:(.*)$/m.exec(card)![1]!.trim()).sort();

it("follows a book, and asks only for what has changed", async () => {
  program.engine.contacts.setServerUrl("me", radicale.url);
  expect(await sync()).toMatchObject({ state: "ok", error: null, count: 3 });
  expect(program.engine.contacts.counts()).toEqual({ imported: 0, synced: 3, mail: 0 });
  expect(program.store.suggestContacts("ben")).toMatchObject([{ email: "ben@x.org", source: "carddav" }]);

  await radicale.put("ann", aCard("ann", "Anna", "ann@x.org"));
  await radicale.delete("ben");
  expect(await sync()).toMatchObject({ state: "ok", count: 2 });
  expect(await people()).toEqual(["Anna", "Cid"]);
});

it("keeps what only the previous server had", async () => {
  program.engine.contacts.setServerUrl("me", radicale.url);
  await sync();
  const other = await Radicale.start({
    ben: aCard("ben", "Ben", "ben@x.org"),
    dan: aCard("dan", "Dan", "dan@x.org"),
  });
  program.engine.contacts.setServerUrl("me", other.url);
  expect(await sync()).toMatchObject({ state: "ok", count: 2 });
  await other.delete("ben");
  await sync();
  await other.stop();
  expect(await people()).toEqual(["Ann", "Cid", "Dan"]);
});

it("asks again for cards that a busy server didn't return", async () => {
  let refusal: number | null = null;
  const { port, server } = await standBefore(radicale.port, ({ method }, body) =>
    method === "GET" || body.includes("multiget") ? refusal : null,
  );
  program.engine.contacts.setServerUrl("me", `http://127.0.0.1:${port}/`);
  for (const status of [503, 500]) {
    refusal = status;
    expect(await sync()).toMatchObject({ state: "error", error: "server", count: 0 });
  }
  refusal = null;
  expect(await sync()).toMatchObject({ state: "ok", count: 3 });
  server.close();
  server.closeAllConnections();
  expect(await sync()).toMatchObject({ state: "error", error: "network", count: 3 });
});

it("tells a wrong password from a book that isn't there", async () => {
  program.engine.contacts.setServerUrl("me", radicale.url);
  program.secrets.set("account:me", "wrong");
  expect(await sync()).toMatchObject({ state: "error", error: "auth" });
  program.secrets.set("account:me", radicale.user.password);
  program.engine.contacts.setServerUrl("me", `${radicale.bookUrl}nothing`);
  expect(await sync()).toMatchObject({ error: "not-found", state: "unavailable" });
});

it("restores removed contacts once sync is switched on again, even if a run was under way", async () => {
  program.engine.contacts.setServerUrl("me", radicale.url);
  const running = sync();
  const removing = program.engine.contacts.remove({ kind: "synced" });
  await Promise.all([running, removing]);
  expect(program.engine.contacts.counts().synced).toBe(0);
  expect(program.engine.contacts.status()).toMatchObject([{ enabled: false, state: "never" }]);
  expect(await sync()).toMatchObject({ count: 0 });
  program.engine.contacts.setSync("me", true);
  expect(await sync()).toMatchObject({ state: "ok", count: 3 });
});

it.each([
  ["found now", {}],
  ["stored by an earlier version", { home: "https://example.test/", trustedRoot: "example.test" }],
])("gives a guessed server the password only once the user has confirmed it: %s", async (_, state) => {
  const real = fetch;
  let passwords = 0;
  vi.stubGlobal("fetch", (address: string, options: RequestInit) => {
    if (new Headers(options.headers).has("authorization")) passwords++;
    return real(new URL(new URL(address).pathname, radicale.url), options);
  });
  const imap = { host: "127.0.0.1", port: 993, secure: true };
  program.store.upsertAccount(anAccount("me", { email: radicale.user.email, imap }));
  program.store.book.setSync("me", "carddav", { state });
  const { offeredUrl, ...status } = await sync();
  expect(status).toMatchObject({ state: "unavailable", error: "unconfirmed", count: 0 });
  expect([offeredUrl, passwords]).toEqual(["https://example.test/", 0]);

  program.engine.contacts.setServerUrl("me", offeredUrl);
  expect(await sync()).toMatchObject({ state: "ok", count: 3, offeredUrl: null });
});
