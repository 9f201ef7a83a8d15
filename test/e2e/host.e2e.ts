import { execFile } from "node:child_process";
import { randomBytes } from "node:crypto";
import { once } from "node:events";
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, symlinkSync, utimesSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { DBus } from "../../src/desktop/linux/dbus";
import { startBus, startDisplay, type TestBus, type TestDisplay } from "../display";
import { accountOn, RunningProgram, spawnCore } from "../runProgram";
import { mailServers } from "../servers/mailServers";

/** The program's life cycle on its machine: one instance, one window, and a quit that saves everything. */

const run = promisify(execFile);

const servers = mailServers();
const anna = servers.addUser();
const userData = mkdtempSync(join(tmpdir(), "nuvelo-host-"));
let display: TestDisplay;
let bus: TestBus;
let program: RunningProgram;

const saved = join(userData, "saved.bin");
const start = (...args: string[]) => startWith({ args });
const startWith = (options: { args?: string[]; hasTerminal?: boolean }) =>
  RunningProgram.start({
    ...options,
    userData,
    display: display.display,
    ca: servers.caPath,
    env: { NUVELOMAIL_E2E_SAVE_PATH: saved, DBUS_SESSION_BUS_ADDRESS: bus.address },
  });

beforeAll(async () => {
  [display, bus] = await Promise.all([startDisplay(), startBus()]);
  program = await start();
});
afterAll(async () => {
  await program?.stop();
  await display?.stop();
  await bus?.stop();
  rmSync(userData, { recursive: true, force: true });
});

const inPage = (script: string) => program.page.evaluate(script);

test("the page receives the permitted events and no others", async () => {
  expect(await inPage(`try { mail.on("no:such", () => {}) } catch (error) { error.message }`)).toBe(
    "Unknown event no:such",
  );
});

test("while locked, only the lock screen's requests are answered", async () => {
  await program.ask("security", "setPin", { pin: "2580" });
  const { appLock } = await program.ask("settings", "get");
  await program.ask("settings", "set", { appLock: { ...appLock, enabled: true, onStartup: false } });
  await program.ask("security", "lock");
  const refused = await program.ask("messages", "list", {}).catch((error: Error) => error.message);
  expect(refused).toContain("Error invoking remote method 'messages:list': Error: locked");
  expect((await program.ask("settings", "get")).locale).toBe("en");
  expect(await program.ask("security", "unlockPin", "2580")).toBe(true);
  await program.ask("messages", "list", {});
});

test("a second start quits and leaves the first one running, even through a link to its folder", async () => {
  const link = join(userData, "link");
  symlinkSync(userData, link);
  for (const folder of [userData, link]) {
    const [code] = await once(spawnCore({ userData: folder, display: display.display }), "exit");
    expect(code).toBe(0);
  }
  expect(program.core.exitCode).toBeNull();
});

test("changes made just before quitting are there at the next start", async () => {
  await program.ask("accounts", "add", accountOn(servers, anna, "Anna"));
  await program.ask("settings", "set", { locale: "th" });
  await program.stop();
  expect(readdirSync(join(userData, "tmp", "attachments"))).toEqual([]);
  const log = readFileSync(join(userData, "logs", "nuvelo-mail.log"), "utf8");
  expect(log).not.toMatch(/uncaught|unhandled/);
  expect(log).not.toContain(anna.email);

  program = await start();
  expect((await program.ask("accounts", "list")).map(({ email }) => email)).toEqual([anna.email]);
  await expect.poll(() => inPage("document.documentElement.lang")).toBe("th");
});

test("letters in their undo time are sent when the program quits, once each", async () => {
  const ben = servers.addUser();
  const [account] = await program.ask("accounts", "list");
  await program.ask("settings", "set", { undoSendSeconds: 30 });
  for (const subject of ["First", "Second"]) {
    const draft = await program.ask("compose", "newDraft", account!.id);
    await program.ask("compose", "send", { ...draft, to: [{ name: "", email: ben.email }], subject });
  }
  await program.stop();
  await expect.poll(() => readdirSync(join(servers.maildir(ben), "new"))).toHaveLength(2);
  program = await start();
  await program.stop();
  expect(readdirSync(join(servers.maildir(ben), "new"))).toHaveLength(2);
  program = await start();
});

test("the program opens when it is started again while still quitting, even on a busy machine", async () => {
  const { core } = program;
  // It gets the signal and the news of the next start at once.
  core.kill("SIGSTOP");
  const ended = program.stop();
  setTimeout(() => core.kill("SIGCONT"), 2000);
  program = await start();
  await ended;
  expect(await program.ask("accounts", "list")).toHaveLength(1);
});

test("a program whose files have been rebuilt gives way to the next start", async () => {
  const ended = once(program.core, "exit");
  const now = new Date();
  utimesSync(join("dist", "core", "start.mjs"), now, now);
  program = await start();
  expect(await ended).toEqual([0, null]);
});

test("killing the core closes its window, and a new one opens even if the old one is slow to close", async () => {
  const closed = new Promise((resolve) => program.browser.once("disconnected", resolve));
  program.holdUpWindow(2000);
  await program.stop("SIGKILL");
  program = await start();
  await closed;
  expect(await program.ask("accounts", "list")).toHaveLength(1);
});

test("without its terminal the program goes on, and when told to, quits with every word of a letter", async () => {
  await program.stop();
  program = await startWith({ hasTerminal: true });
  const { core, page } = program;
  core.stdout!.destroy();
  core.stderr!.destroy();
  for (let n = 0; n < 3; n++) await program.ask("security", "rendererError", { message: "a warning" });
  await page.keyboard.press("c");
  await page.locator(".tiptap").pressSequentially("Half a letter");
  const ended = once(core, "exit");
  process.kill(-core.pid!, "SIGHUP");
  expect(await ended).toEqual([0, null]);

  program = await start();
  expect(await draftTexts()).toEqual(["Half a letter"]);
});

async function draftTexts(): Promise<string[]> {
  const [account] = await program.ask("accounts", "list");
  const drafts = (await program.ask("folders", "list", account!.id)).find(({ role }) => role === "drafts")!;
  const letters = await program.ask("messages", "list", { folderId: drafts.id });
  return letters.map(({ snippet }) => snippet);
}

test("a received file is saved byte for byte", async () => {
  const sent = randomBytes(300_000);
  const lines = sent.toString("base64").replace(/.{76}/g, "$&\r\n");
  await servers.deliver(
    anna,
    `From: ben@example.net\r\nTo: ${anna.email}\r\nSubject: Plans\r\nMessage-ID: <plans@example.net>\r\n` +
      `Content-Type: application/octet-stream; name="../plans.bin"\r\nContent-Disposition: attachment\r\n` +
      `Content-Transfer-Encoding: base64\r\n\r\n${lines}\r\n`,
  );
  const message = await vi.waitFor(async () => {
    const [found] = await program.ask("messages", "search", "Plans");
    expect(found).toBeDefined();
    return found!;
  }, 60_000);
  const { attachments } = await program.ask("messages", "body", message.id);
  expect(await program.ask("attachments", "saveAs", attachments[0]!.id)).toBe(saved);
  expect(sent.equals(readFileSync(saved))).toBe(true);
});

const WATCHER = "org.kde.StatusNotifierWatcher";

/** Acts as a panel with a tray until the returned connection closes. Resolves once it shows an icon. */
async function startPanel(): Promise<DBus> {
  const panel = new DBus(bus.address);
  const description = {
    name: WATCHER,
    methods: { RegisterStatusNotifierItem: ["s", ""] as [string, string] },
    properties: { IsStatusNotifierHostRegistered: "b" },
    signals: {},
  };
  let registered: () => void;
  const hasIcon = new Promise<void>((resolve) => (registered = resolve));
  const answers = { RegisterStatusNotifierItem: () => registered(), IsStatusNotifierHostRegistered: true };
  panel.export("/StatusNotifierWatcher", description, answers);
  const service = "org.freedesktop.DBus";
  const place = { destination: service, path: "/org/freedesktop/DBus", interface: service };
  await panel.call({ ...place, member: "RequestName", signature: "su", body: [WATCHER, 0] });
  await hasIcon;
  return panel;
}

/** Asynchronous, because this process must keep answering as the panel meanwhile. */
async function x(...args: string[]): Promise<string> {
  const env = { ...process.env, DISPLAY: display.display };
  const { stdout } = await run("xdotool", args, { env }).catch((failed: { stdout: string }) => failed);
  return stdout.trim();
}
const visible = () => x("search", "--onlyvisible", "--class", "nuvelo-mail");

test("closing the window leaves the program running if there is a tray, and quits it otherwise", async () => {
  const hasTray = async () => (await program.ask("shell", "features")).tray;
  const close = async () => x("windowactivate", "--sync", await visible(), "key", "alt+F4");
  // Without a listener the test tools would answer the dialog, and the window would close after all.
  program.page.on("dialog", () => {});
  await expect.poll(visible).not.toBe("");
  const panel = await startPanel();
  await expect.poll(hasTray).toBe(true);
  await close();
  await expect.poll(visible).toBe("");
  await once(spawnCore({ userData, display: display.display }), "exit");
  await expect.poll(visible).not.toBe("");

  panel.close();
  await expect.poll(hasTray).toBe(false);
  await program.page.keyboard.press("c");
  await program.page.locator(".tiptap").pressSequentially("Another letter");
  const ended = once(program.core, "exit");
  await close();
  const closedAt = performance.now();
  expect(await ended).toEqual([0, null]);
  // Takes a fraction of a second, unless the core has to give up on a window that doesn't close.
  expect(performance.now() - closedAt).toBeLessThan(15_000);
  program = await start();
  expect(await draftTexts()).toContain("Another letter");
});

test("a second start during a background start shows the window", async () => {
  await program.stop();
  const socket = join(userData, "SingletonSocket");
  rmSync(socket, { force: true });
  const starting = start("--background");
  await expect.poll(() => existsSync(socket), { interval: 5 }).toBe(true);
  await once(spawnCore({ userData, display: display.display }), "exit");
  program = await starting;
  await expect.poll(visible).not.toBe("");
});

test("the program quits when the user signs out", async () => {
  await expect.poll(visible).not.toBe("");
  const ended = once(program.core, "exit");
  await display.stop();
  expect(await ended).toEqual([0, null]);
});
