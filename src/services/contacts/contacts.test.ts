import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { TestEngine } from "../../../test/fixtures/engine";
import { anAccount } from "../../../test/fixtures/records";
import type { ContactInput, ContactRemoveScope } from "../../common/records/contacts";
import { contactsToken } from "../../engine/accounts/credentials";

let program: TestEngine;
beforeEach(() => {
  program = new TestEngine();
});
afterEach(async () => {
  vi.unstubAllGlobals();
  await program.close();
});

const contact = (name: string): ContactInput => ({
  sourceId: name,
  collection: "",
  etag: null,
  name,
  emails: [`${name}@x.org`],
  phones: [],
  company: "",
  photo: null,
});

test("only clearly specified contacts are removed", async () => {
  const { store, engine } = program;
  for (const id of ["me", "you"]) {
    store.upsertAccount(anAccount(id));
    store.book.upsertContacts(id, "carddav", [contact(id)]);
  }
  store.book.upsertContacts(null, "import", [contact("a"), contact("b")]);
  const remove = async (scope: unknown) => engine.contacts.remove(scope as ContactRemoveScope);
  for (const scope of ["synced", { kind: "sinced" }, {}])
    await expect(remove(scope)).rejects.toThrow("which");
  expect(await remove({ kind: "account", accountId: "gone" })).toBe(0);
  expect(await remove({ kind: "account", accountId: "me" })).toBe(1);
  expect(store.book.getSync("me", "carddav").enabled).toBe(false);
  expect(store.book.getSync("you", "carddav").enabled).toBe(true);
  expect(await remove({ kind: "imported" })).toBe(2);
  expect(engine.contacts.counts()).toEqual({ imported: 0, synced: 1, mail: 0 });
});

test("a Microsoft account's token for contacts is reused until a minute before it expires", async () => {
  const { context, secrets } = program;
  context.deps.oauthClients = { microsoft: { id: "client", secret: null } };
  const account = anAccount("me", { provider: "microsoft", authKind: "oauth" });
  const mail = { accessToken: "mail", refreshToken: "r1", expiresAt: 5, email: account.email };
  secrets.setJson(account.secretRef, mail);
  const renew = vi.fn(async () => Response.json({ access_token: "new", refresh_token: "r2" }));
  vi.stubGlobal("fetch", renew);

  const expiring = (seconds: number) =>
    secrets.setJson("account:me.contacts", { accessToken: "old", expiresAt: Date.now() + seconds * 1000 });
  expiring(61);
  expect(await contactsToken(context, account)).toBe("old");
  expiring(59);
  expect(await contactsToken(context, account)).toBe("new");
  expect(await contactsToken(context, account)).toBe("new");
  expect(renew).toHaveBeenCalledOnce();
  expect(secrets.getJson(account.secretRef)).toEqual({ ...mail, refreshToken: "r2" });
});
