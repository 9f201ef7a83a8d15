import { createHash } from "node:crypto";
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import { eventually } from "../../../../test/fixtures/eventually";
import { Registry } from "../../../../test/plugins/registry";
import { TestHost } from "../../../../test/plugins/testHost";
import type { SignInOptions } from "../../../desktop/desktop";

const id = "com.example.sums";
let registry: Registry;
const computers: TestHost[] = [];
beforeEach(async () => {
  registry = await new Registry().start();
});
afterEach(async () => {
  for (const { program } of computers.splice(0)) await program.close();
  registry.close();
});

function aComputer(): TestHost {
  const computer = new TestHost({ registryUrl: registry.url, identityUrl: "https://id.example/" });
  computers.push(computer);
  return computer;
}

/** Signs the user in; the service redirects the window with these parameters. */
function signsIn(computer: TestHost, change: (query: URLSearchParams) => void = () => {}): SignInOptions[] {
  const shown: SignInOptions[] = [];
  computer.program.desktop.openSignIn = async (options?: SignInOptions) => {
    shown.push(options!);
    const { searchParams } = new URL(options!.url);
    const reached = new URL(options!.redirectUrl);
    reached.search = String(new URLSearchParams({ state: searchParams.get("state")!, code: "code" }));
    change(reached.searchParams);
    return { ok: true, url: reached.href };
  };
  return shown;
}

async function signedIn(): Promise<TestHost> {
  const computer = aComputer();
  signsIn(computer);
  await computer.plugins.accountSignIn();
  return computer;
}

describe("the account", () => {
  it("is signed in to with a proof that only this program has", async () => {
    const computer = aComputer();
    const [window] = [signsIn(computer)];
    expect(await computer.plugins.accountSignIn()).toMatchObject({ signedIn: true, account: { name: "Me" } });
    const { searchParams } = new URL(window[0]!.url);
    const { body } = registry.requests("/v1/auth/token")[0]!;
    const proof = createHash("sha256").update(String(body!.code_verifier)).digest("base64url");
    expect(searchParams.get("code_challenge")).toBe(proof);
  });

  it.each([
    ["another's answer", (query: URLSearchParams) => query.set("state", "x"), "sign-in-failed"],
    ["an error", (query: URLSearchParams) => query.set("error", "denied"), "sign-in-failed"],
    ["a block", (query: URLSearchParams) => query.set("error", "account_blocked"), "account-blocked"],
  ])("stays signed out after %s", async (_, change, code) => {
    const computer = aComputer();
    signsIn(computer, change);
    await expect(computer.plugins.accountSignIn()).rejects.toMatchObject({ code });
    expect(await computer.plugins.account()).toMatchObject({
      signedIn: false,
      blocked: code === "account-blocked",
      signingIn: false,
    });
  });

  it("stays signed out when a response arrives after signing out", async () => {
    const computer = await signedIn();
    const { secrets } = computer.program;
    let answer = () => {};
    registry.answers.set("/v1/auth/token", () => new Promise((done) => (answer = () => done(200))));
    registry.answers.set("/v1/account/plugins", () => 401);
    const asking = Promise.allSettled([
      computer.plugins.accountRestore([{ id, version: "1", permissions: [], allowedDomains: [] }]),
    ]);
    await eventually(() => registry.requests("/v1/auth/token").length === 2);
    await computer.plugins.accountSignOut();
    answer();
    await asking;
    expect(await computer.plugins.account()).toMatchObject({ signedIn: false });
    expect(secrets.get("plugins.account.refresh")).toBeNull();
  });

  it("renews a token once for all callers, and gives up when that doesn't help", async () => {
    const computer = await signedIn();
    registry.answers.set("/v1/account/plugins", () => 401);
    const restore = () =>
      computer.plugins.accountRestore([{ id, version: "1", permissions: [], allowedDomains: [] }]);
    const both = await Promise.allSettled([restore(), restore()]);
    expect(both.map((result) => result.status === "rejected" && result.reason.code)).toEqual([
      "signed-out",
      "signed-out",
    ]);
    expect(registry.requests("/v1/auth/token")).toHaveLength(2);
    expect(await computer.plugins.account()).toMatchObject({ signedIn: false });
  });

  it("signs plug-ins in to the maker's programs only through its own page", async () => {
    const computer = (await signedIn()).signedIn();
    const frame = await computer.run("", {
      permissions: ["account.kestro"],
      allowedDomains: ["app.example.com"],
    });
    const shown = signsIn(computer);
    const redirect = "https://app.example.com/back";
    const authorize = (page: string) =>
      frame
        .run(
          `nuvelo.account.authorize({ url: "${page}?state=1&redirect_uri=${encodeURIComponent(redirect)}", redirectUri: "${redirect}" })`,
        )
        .catch(({ message }) => message);
    const refusal = "url must be Kestro Vandu ID's /authorize page";
    for (const page of [
      "https://id.example/authorize/x",
      "https://id.example:444/authorize",
      "https://me@id.example/authorize",
    ]) {
      expect(await authorize(page)).toBe(refusal);
    }
    expect(await authorize("https://id.example/authorize/")).toMatchObject({ ok: true });
    expect(shown).toMatchObject([{ partition: "persist:nuvelo-account", showWhenNeeded: true }]);
  });
});

describe("plug-ins on several computers", () => {
  const settled = (computer: TestHost) =>
    eventually(() => computer.program.store.getKv<string[]>("plugins.sync.dirty", []).length === 0);
  /** Forces a sync that isn't throttled: signing in always starts one. */
  const sync = (computer: TestHost) => computer.plugins.accountSignIn();
  const enabled = async (computer: TestHost) => (await computer.plugins.list()).map(({ enabled }) => enabled);

  it("stay in sync: switches, values, and plug-ins that one of them lacks", async () => {
    await registry.offer({ syncStorage: ["list"], background: "background.js" });
    const [home, work] = [await signedIn(), await signedIn()];
    await home
      .run("", { syncStorage: ["list"] })
      .then((frame) => frame.run("nuvelo.storage.set('list', [1])"));
    await settled(home);

    const { restore } = await sync(work);
    expect(restore).toMatchObject([{ id, name: "Sums", version: "1.0.0", enabled: true }]);
    expect(await work.plugins.accountRestore(restore)).toEqual({ restored: [id], failed: [] });
    expect(work.program.store.plugins.readValue(id, "list")).toEqual([1]);

    await home.plugins.setEnabled(id, false);
    await settled(home);
    await sync(work);
    expect(await enabled(work)).toEqual([false]);
    // Changes from the account aren't sent back to it.
    expect(work.program.store.getKv("plugins.sync.dirty", [])).toEqual([]);
  });

  it.each([{ permissions: ["mail.content" as const] }, { allowedDomains: ["evil.example"] }])(
    "restore nothing that the user hasn't seen: %j",
    async (added) => {
      const terms = { permissions: [], allowedDomains: ["api.example"] };
      await registry.offer(terms);
      const [home, work] = [await signedIn(), await signedIn()];
      await home.install(terms);
      await settled(home);
      const { restore } = await sync(work);
      expect(restore).toMatchObject([terms]);
      await registry.offer({ ...terms, ...added });
      await work.plugins.refreshCatalog();
      expect(await work.plugins.accountRestore(restore)).toEqual({
        restored: [],
        failed: [{ id, error: "consent-changed" }],
      });
      expect(await work.plugins.list()).toEqual([]);
      // The changed plug-in is automatically offered for review again.
      expect((await sync(work)).restore).toMatchObject([added]);
    },
  );

  it("offer a declined plug-in again only when it has changed", async () => {
    await registry.offer();
    const [home, work] = [await signedIn(), await signedIn()];
    await home.install();
    await settled(home);
    await sync(work);
    await work.plugins.accountDismissRestore();
    expect((await sync(work)).restore).toEqual([]);
    await home.plugins.setEnabled(id, false);
    await settled(home);
    expect((await sync(work)).restore).toHaveLength(1);
  });

  it("lose no change that is made while another is sent", async () => {
    const home = await signedIn();
    let answer = () => {};
    registry.answers.set(
      `/v1/account/plugins/${id}`,
      () => new Promise((done) => (answer = () => done(200))),
    );
    await home.install();
    const puts = () => registry.requests(`/v1/account/plugins/${id}`);
    await eventually(() => puts().length === 1);
    await home.plugins.setEnabled(id, false);
    registry.answers.clear();
    answer();
    await settled(home);
    expect(puts().map(({ body }) => body?.enabled)).toEqual([true, false]);
  });

  it("hold their changes until the user signs in", async () => {
    const home = aComputer().signedIn();
    await home.install();
    await home.plugins.accountSignOut();
    await home.plugins.setEnabled(id, false);
    expect(registry.account.size).toBe(0);
    signsIn(home);
    await sync(home);
    expect(registry.account.get(id)).toMatchObject({ version: "1.0.0", enabled: false });
    await home.plugins.accountSignOut();
    expect(() => home.plugins.setEnabled(id, true)).toThrow("account-required");
  });
});
