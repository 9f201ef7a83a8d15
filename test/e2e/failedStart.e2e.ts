import { once } from "node:events";
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { delimiter, join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { type BusInterface, DBus } from "../../src/desktop/linux/dbus";
import { startBus, startDisplay, type TestDisplay } from "../display";
import { spawnCore } from "../runProgram";

/** A program that can't run says why and quits. */

const folder = mkdtempSync(join(tmpdir(), "nuvelo-failed-"));
const shown = join(folder, "shown.txt");
let display: TestDisplay;

beforeAll(async () => {
  display = await startDisplay();
  // Records the message box that the user would see.
  mkdirSync(join(folder, "bin"));
  writeFileSync(join(folder, "bin", "zenity"), `#!/bin/sh\necho "$@" >> "${shown}"\n`, { mode: 0o755 });
});
afterAll(async () => {
  await display?.stop();
  rmSync(folder, { recursive: true, force: true });
});

async function start(
  userData: string,
  env: Record<string, string> = {},
): Promise<[code: number, box: string]> {
  rmSync(shown, { force: true });
  const path = [join(folder, "bin"), process.env.PATH].join(delimiter);
  const core = spawnCore({ userData, display: display.display, env: { PATH: path, ...env } });
  const [code] = await once(core, "exit");
  return [code, existsSync(shown) ? readFileSync(shown, "utf8") : ""];
}

test("without a usable folder", async () => {
  const file = join(folder, "file");
  writeFileSync(file, "");
  expect(await start(join(file, "data"))).toEqual([1, expect.stringMatching(/cannot start.*ENOTDIR/)]);
});

test("without a browser that runs", async () => {
  const userData = join(folder, "no-browser");
  for (const browser of ["/bin/false", join(folder, "missing")]) {
    const outcome = await start(userData, { NUVELOMAIL_BROWSER: browser });
    expect(outcome).toEqual([1, expect.stringMatching(/cannot start.*browser/)]);
  }
});

test("without the key to the stored mail", async () => {
  const userData = join(folder, "no-key");
  const database = join(userData, "data", "mail.sqlite");
  mkdirSync(join(userData, "data"), { recursive: true });
  mkdirSync(join(userData, "secrets"));
  writeFileSync(database, "neither plain nor opened by any key".repeat(1000));
  writeFileSync(join(userData, "secrets", "account_1.bin"), "kept");
  const before = readFileSync(database);
  expect(await start(userData)).toEqual([1, expect.stringMatching(/cannot open its mail database/)]);
  expect(readFileSync(database)).toEqual(before);
});

test("without the keyring's password, and no empty window covers the keyring's question", async () => {
  const userData = join(folder, "locked");
  for (const name of ["data", "secrets"]) mkdirSync(join(userData, name), { recursive: true });
  writeFileSync(join(userData, "data", "mail.sqlite"), "encrypted");
  writeFileSync(
    join(userData, "secrets", "db.key.bin"),
    "NVPs, and the rest is encrypted with the key in the keyring",
  );
  // KDE's wallet is asked first. The core waits for it, as it does for the user's answer.
  const seen = join(folder, "seen.txt");
  const wallet = `#!/bin/sh\nsleep 2\nxdotool search --onlyvisible --class nuvelo-mail > "${seen}"\n`;
  writeFileSync(join(folder, "bin", "dbus-send"), wallet, { mode: 0o755 });
  const outcome = await start(userData, { KDE_SESSION_VERSION: "5", DBUS_SESSION_BUS_ADDRESS: "" });
  expect(outcome).toEqual([1, expect.stringMatching(/keyring, which is locked/)]);
  expect(readFileSync(seen, "utf8")).toBe("");
});

test("on a desktop without message boxes, a notification says why", async () => {
  const bus = await startBus();
  const desktop = new DBus(bus.address);
  const name = "org.freedesktop.Notifications";
  const methods: BusInterface["methods"] = {
    GetCapabilities: ["", "as"],
    Notify: ["susssasa{sv}i", "u"],
  };
  const notified: unknown[][] = [];
  const answers = { GetCapabilities: () => [], Notify: (...values: unknown[]) => notified.push(values) };
  desktop.export("/org/freedesktop/Notifications", { name, methods, properties: {}, signals: {} }, answers);
  const dbus = "org.freedesktop.DBus";
  const place = { destination: dbus, path: "/org/freedesktop/DBus", interface: dbus };
  await desktop.call({ ...place, member: "RequestName", signature: "su", body: [name, 0] });

  const env = { PATH: "", NUVELOMAIL_BROWSER: "/bin/false", DBUS_SESSION_BUS_ADDRESS: bus.address };
  await start("/dev/null/data", env);
  expect(notified.flat().slice(3, 5)).toEqual([
    "Nuvelo Mail cannot start",
    expect.stringContaining("ENOTDIR"),
  ]);
  desktop.close();
  await bus.stop();
});
