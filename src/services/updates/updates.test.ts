import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { TestEngine } from "../../../test/fixtures/engine";
import { anAccount } from "../../../test/fixtures/records";
import { TestFeed } from "../../../test/fixtures/updateFeed";
import type { UpdateSettings } from "../../common/records/settings";
import type { EngineDeps } from "../../engine/context";

let feed: TestFeed;
let program: TestEngine;

beforeEach(async () => {
  feed = await new TestFeed().start();
  start();
});
afterEach(async () => {
  vi.useRealTimers();
  await program.close();
  feed.close();
});

function start(deps: Partial<EngineDeps> = {}): void {
  program = new TestEngine({ deps: { makerServices: feed.makerServices, ...deps } });
}

async function startAgain(deps: Partial<EngineDeps>): Promise<void> {
  await program.close();
  start(deps);
}

const choose = (updates: Partial<UpdateSettings>) => {
  const { settings } = program.engine;
  settings.set({ updates: { ...settings.get().updates, ...updates } } as never);
};
const check = () => program.engine.security.updateCheck();
const status = () => program.engine.security.updateStatus();
const settled = () => expect.poll(() => status().state).not.toMatch(/ing$/);

describe("an update that the feed offers", () => {
  it("is fetched, announced once, and installed when the user quits", async () => {
    feed.offer("99.0.0");
    await check();
    await settled();
    expect(status()).toMatchObject({ state: "downloaded", version: "99.0.0", progress: 100, auto: true });
    await check();
    expect(status().state).toBe("downloaded");
    expect(program.notifications.map(({ title }) => title)).toEqual(["Update ready — restart to install"]);
    program.notifications[0]!.onClick!();
    expect(status().prompt.requested).toBe("99.0.0");

    await program.engine.stopAll();
    expect(program.desktop.installed).toEqual(["prepared 99.0.0", "installed 99.0.0"]);
  });

  it.each([
    ["a changed package", () => void (feed.content[3]! ^= 1), /not the one that was published/],
    ["a package with more in it", () => feed.offer("99.0.0", { size: 5 }), /larger/],
    ["a changed document", () => Object.assign(document().body, { version: "99.0.1" }), /bad-signature/],
    ["a web page", () => void (feed.documents["latest.json"] = "<html>"), /malformed/],
    ["another host without encryption", () => feed.offer("99.0.0", { path: "http://far.test/x" }), /https/],
    ["a version that is none", () => feed.offer("../99"), /something else/],
    ["an early version that nobody asked for", () => feed.offer("99.0.0-beta.1"), /early version/],
    ["nothing", () => delete feed.documents["latest.json"], /answered 404/],
  ])("is refused when it is %s", async (_, spoil, reason) => {
    feed.offer("99.0.0");
    spoil();
    await check();
    await settled();
    expect(status()).toMatchObject({ state: "error", error: expect.stringMatching(reason) });
    await program.engine.stopAll();
    expect(program.desktop.installed).toEqual([]);
  });
  const document = () => feed.documents["latest.json"] as { body: object };

  it("shows as fully downloaded during preparation and after that fails, even the second time", async () => {
    const seen: (number | null)[] = [];
    vi.spyOn(program.desktop.installer, "prepare").mockImplementation(async () => {
      seen.push(status().progress);
      throw new Error("Disk full");
    });
    feed.offer("99.0.0");
    for (const _ of ["first", "second"]) {
      await check();
      await settled();
    }
    expect(seen).toEqual([100, 100]);
    expect(status()).toMatchObject({ state: "error", progress: 100, error: "Disk full" });
  });

  it("is built three times at most if that fails, hours apart, unless the user asks", async () => {
    vi.useFakeTimers({ toFake: ["Date"] });
    const prepare = vi.spyOn(program.desktop.installer, "prepare").mockRejectedValue(new Error("Disk full"));
    feed.offer("99.0.0");
    const builds: number[] = [];
    for (const hours of [0, 1, 6, 24, 24]) {
      vi.setSystemTime(Date.now() + hours * 3600_000);
      program.context.notifyServices("onVersionsPublished", "99.0.0");
      await settled();
      builds.push(prepare.mock.calls.length);
    }
    expect(builds).toEqual([1, 1, 2, 3, 3]);
    expect(status()).toMatchObject({ state: "error", error: "Disk full" });
    prepare.mockResolvedValue(undefined);
    await check();
    await expect.poll(() => status().state).toBe("downloaded");
  });

  it.each(["1.0.0", "98.0.0"])("stays ready when the old document of %s is replayed", async (old) => {
    for (const version of ["99.0.0", old]) {
      feed.offer(version);
      await check();
      await settled();
    }
    await program.engine.stopAll();
    expect(program.desktop.installed).toEqual(["prepared 99.0.0", "installed 99.0.0"]);
  });

  it("is ignored when it isn't newer", async () => {
    feed.offer("1.0.0");
    expect(await check()).toMatchObject({ state: "not-available", version: "1.0.0" });
  });

  it("is an early version for users who opt in, and the regular one while there is none", async () => {
    feed.offer("98.0.0");
    choose({ autoDownload: false, earlyUpdates: true });
    expect(await check()).toMatchObject({ state: "available", version: "98.0.0", channel: "beta" });
    feed.offer("99.0.0-beta.1", {}, "beta");
    expect(await check()).toMatchObject({ state: "available", version: "99.0.0-beta.1" });
    choose({ earlyUpdates: false });
    await expect.poll(() => status()).toMatchObject({ state: "available", version: "98.0.0" });
  });

  it("is dropped if it is an early version and the user no longer wants any", async () => {
    program.engine.startAll();
    feed.offer("98.0.0");
    feed.offer("99.0.0-beta.1", {}, "beta");
    choose({ earlyUpdates: true });
    await expect.poll(() => status()).toMatchObject({ state: "downloaded", version: "99.0.0-beta.1" });
    choose({ earlyUpdates: false, autoCheck: false });
    await program.engine.stopAll();
    expect(program.desktop.installed).toEqual(["prepared 99.0.0-beta.1"]);
  });

  const turnOffEarly = () => void choose({ earlyUpdates: false });
  const prepare = () => vi.spyOn(program.desktop.installer, "prepare");
  it.each<[string, () => unknown]>([
    ["looked for", turnOffEarly],
    ["prepared", () => prepare().mockImplementationOnce(async () => turnOffEarly())],
    [
      "ready",
      async () => {
        await expect.poll(() => status().state).toBe("downloaded");
        turnOffEarly();
      },
    ],
  ])("is the regular version after all if early ones are turned off while one is %s", async (_, turnOff) => {
    feed.offer("98.0.0");
    feed.offer("99.0.0-beta.1", {}, "beta");
    choose({ earlyUpdates: true });
    await turnOff();
    await expect.poll(() => status()).toMatchObject({ state: "downloaded", version: "98.0.0" });
  });

  it.each([
    ["an older early version", () => feed.offer("97.0.0-beta.1", {}, "beta"), "98.0.0"],
    ["a damaged early document", () => void (feed.documents["beta.json"] = "<html>"), "98.0.0"],
    ["a newer early version", () => feed.offer("99.0.0-beta.1", {}, "beta"), "99.0.0-beta.1"],
  ])("is an important update even beside %s", async (_, publish, version) => {
    feed.offer("98.0.0", { important: true });
    publish();
    choose({ autoDownload: false, earlyUpdates: true });
    expect(await check()).toMatchObject({ state: "available", version, important: { note: null } });
  });

  it("comes over https or from this machine, or not at all", async () => {
    const { updates, featureBoardUrl } = feed.makerServices;
    await startAgain({
      makerServices: { featureBoardUrl, updates: { ...updates, feedUrl: "http://far.test/" } },
    });
    expect(await check()).toMatchObject({ state: "disabled", error: "Updates come over https only" });
  });
});

it("an important version that was put off is offered again after a day", async () => {
  vi.useFakeTimers({ toFake: ["setInterval", "Date"] });
  program.engine.startAll();
  choose({ autoDownload: false });
  feed.offer("99.0.0", { important: "true", importantNote: " Mends\n\na leak ", importantNoteTh: 5 });
  const { important } = await check();
  expect(important).toEqual({ note: "Mends a leak", noteTh: null });
  expect(program.engine.security.updateLater("99.0.0").prompt.dismissed).toBe("99.0.0");
  vi.advanceTimersByTime(23 * 3600_000);
  expect(status().prompt.requested).toBeNull();
  vi.advanceTimersByTime(2 * 3600_000);
  expect(status().prompt.requested).toBe("99.0.0");
});

it("a hint of a new version starts one check", async () => {
  choose({ autoDownload: false });
  feed.offer("99.0.0");
  const hear = (version: string) => program.context.notifyServices("onVersionsPublished", version);
  hear("0.9.0");
  hear("99.0.0");
  await expect.poll(() => status().state).toBe("available");
  hear("99.0.0");
  hear("99.0.1");
  await expect.poll(() => status().state).toBe("available");
  hear("99.0.1");
  choose({ autoCheck: false });
  hear("99.0.2");
  expect(feed.checks).toBe(2);
});

describe("the restart", () => {
  async function withLetterOnItsWay(deps: Partial<EngineDeps>): Promise<void> {
    await startAgain(deps);
    program.store.upsertAccount(anAccount("me"));
    program.store.setSettings({ undoSendSeconds: 20 });
    feed.offer("99.0.0");
    await check();
    await settled();
    const { newDraft, send } = program.engine.compose;
    await send({ ...(await newDraft("me")), to: [{ name: "", email: "bob@example.org" }] });
  }
  const install = (sendNow: boolean) => program.engine.security.updateInstall({ sendNow });

  it("waits for the user's decision on pending letters", async () => {
    const quit = vi.fn((last: (args: string[]) => void) => last(["--user-data-dir=x"]));
    await withLetterOnItsWay({ quit });
    expect(await install(false)).toEqual({ started: false, pendingSends: 1 });
    expect(program.store.hasUnsentMail("me")).toBe(false);
    expect(await install(true)).toEqual({ started: true, pendingSends: 0 });
    expect(program.store.hasUnsentMail("me")).toBe(true);
    await expect
      .poll(() => program.desktop.installed)
      .toEqual(["prepared 99.0.0", "installed 99.0.0", "started"]);
  });

  it("is only logged while a test drives the program", async () => {
    const quit = vi.fn();
    await withLetterOnItsWay({ quit, isTestDriven: true });
    expect(await install(true)).toEqual({ started: true, pendingSends: 0 });
    await program.engine.stopAll();
    expect(quit).not.toHaveBeenCalled();
    expect(program.desktop.installed).toEqual([]);
  });
});
