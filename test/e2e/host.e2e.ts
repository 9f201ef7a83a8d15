import { execFile } from "node:child_process";
import { randomBytes } from "node:crypto";
import { once } from "node:events";
import { mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { Bus } from "../../src/desktop/linux/bus";
import { startBus, startDisplay, type TestBus, type TestDisplay } from "../display";
import { accountOn, RunningProgram, spawnCore } from "../runProgram";
import { mailServers } from "../servers/mailServers";

/** The program as a guest of its machine: one instance, one window, an end with everything stored. */

const run = promisify(execFile);

const servers = mailServers();
const anna = servers.addUser();
const userData = mkdtempSync(join(tmpdir(), "nuvelo-host-"));
let display: TestDisplay;
let bus: TestBus;
let program: RunningProgram;

const saved = join(userData, "saved.bin");
const start = () =>
  RunningProgram.start({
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

test("the page hears the events it may know, and no others", async () => {
  expect(await inPage(`try { mail.on("no:such", () => {}) } catch (error) { error.message }`)).toBe(
    "Unknown event no:such",
  );
});

test("behind the lock only the lock screen is answered", async () => {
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

test("a second start ends and leaves the first one running", async () => {
  const second = spawnCore({ userData, display: display.display });
  const [code] = await once(second, "exit");
  expect(code).toBe(0);
  expect(program.core.exitCode).toBeNull();
});

test("what was done just before the end is there at the next start", async () => {
  await program.ask("accounts", "add", accountOn(servers, anna, "Anna"));
  await program.ask("settings", "set", { locale: "th" });
  await program.stop();
  expect(readdirSync(join(userData, "tmp", "attachments"))).toEqual([]);
  const log = readFileSync(join(userData, "logs", "nuvelo-mail.log"), "utf8");
  expect(log).not.toMatch(/uncaught|unhandled/);
  expect(log).not.toContain(anna.email);

  program = await start();
  expect((await program.ask("accounts", "list")).map(({ email }) => email)).toEqual([anna.email]);
  await vi.waitFor(async () => expect(await inPage("document.documentElement.lang")).toBe("th"), 5000);
});

test("started again while it still ends, it opens", async () => {
  const ended = program.stop();
  program = await start();
  await ended;
  expect(await program.ask("accounts", "list")).toHaveLength(1);
});

test("killing the core takes its window with it", async () => {
  const closed = new Promise((resolve) => program.browser.once("disconnected", resolve));
  await program.stop("SIGKILL");
  await closed;
  program = await start();
  expect(await program.ask("accounts", "list")).toHaveLength(1);
});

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
  }, 20_000);
  const { attachments } = await program.ask("messages", "body", message.id);
  expect(await program.ask("attachments", "saveAs", attachments[0]!.id)).toBe(saved);
  expect(sent.equals(readFileSync(saved))).toBe(true);
});

const WATCHER = "org.kde.StatusNotifierWatcher";

/** What a panel with room for icons says on the bus; it goes with its connection. Returns once it shows an icon. */
async function startPanel(): Promise<Bus> {
  const panel = new Bus(bus.address);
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

test("its window closed, the program goes on where an icon shows it, and ends where none does", async () => {
  const env = { ...process.env, DISPLAY: display.display };
  // Not in step with this process: the panel answers from it meanwhile.
  const x = async (...args: string[]) =>
    (await run("xdotool", args, { env }).catch((failed: { stdout: string }) => failed)).stdout.trim();
  const visible = () => x("search", "--onlyvisible", "--class", "nuvelo-mail");
  const hasTray = async () => (await program.ask("shell", "features")).tray;
  const close = async () => {
    await x("windowactivate", "--sync", await visible());
    await x("sleep", "0.5", "key", "alt+F4");
  };
  // The test's tools answer for a page that nobody listens to: its window would close after all.
  program.page.on("dialog", () => {});
  await vi.waitFor(async () => expect(await visible()).not.toBe(""), 10_000);
  const panel = await startPanel();
  await vi.waitFor(async () => expect(await hasTray()).toBe(true), 5000);
  await close();
  await vi.waitFor(async () => expect(await visible()).toBe(""), 5000);
  await once(spawnCore({ userData, display: display.display }), "exit");
  await vi.waitFor(async () => expect(await visible()).not.toBe(""), 5000);

  panel.close();
  await vi.waitFor(async () => expect(await hasTray()).toBe(false), 5000);
  const ended = once(program.core, "exit");
  await close();
  expect(await ended).toEqual([0, null]);
  program = await start();
});

test("when the person signs out, the program ends", async () => {
  const ended = once(program.core, "exit");
  await display.stop();
  expect(await ended).toEqual([0, null]);
});
