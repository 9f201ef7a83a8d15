import { execFileSync, spawnSync } from "node:child_process";
import { existsSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { startDisplay, type TestDisplay } from "../../../test/display";
import { eventually } from "../../../test/fixtures/eventually";
import { type WebAnswer, WebService } from "../../../test/fixtures/webService";
import type { SignInOptions } from "../desktop";
import { Display } from "./display";
import { findBrowser } from "./findBrowser.mjs";
import type { PageWindowHost } from "./pageWindow";
import { deleteProfile, openSignIn } from "./signIn";
import { ViewerWindow } from "./viewer";

const folder = mkdtempSync(join(tmpdir(), "nuvelo-secondary-"));
const opened: string[] = [];
let screen: TestDisplay;
let host: PageWindowHost;

/** A sign-in page that redirects when its button is pressed, or automatically for a known user. */
const service = new WebService(async ({ path, headers }): Promise<WebAnswer> => {
  if (path === "/slow") await new Promise(() => {});
  if (path === "/known" && headers.cookie) {
    return { status: 302, headers: { location: "http://127.0.0.1:9/callback?code=2" } };
  }
  const body = `<title>Trust me</title><script>
    window.open("/popup");
    setTimeout(() => { location.href = "http://127.0.0.1:9/callback?code=1#x" }, 1500);
  </script>`;
  return { headers: { "set-cookie": "person=1; Max-Age=1000", "content-type": "text/html" }, body };
});

const titles = () => {
  try {
    const ids = execFileSync("xdotool", ["search", "--onlyvisible", "--class", "nuvelo-mail"], {
      encoding: "utf8",
    });
    return ids
      .trim()
      .split("\n")
      .map((id) => execFileSync("xdotool", ["getwindowname", id], { encoding: "utf8" }).trim());
  } catch {
    return [];
  }
};

beforeAll(async () => {
  screen = await startDisplay("1366x768");
  process.env.DISPLAY = screen.display;
  // Some browsers are started by a script that waits for them.
  const program = join(folder, "browser");
  writeFileSync(program, `#!/bin/sh\n"${findBrowser()}" "$@" || true\n`, { mode: 0o755 });
  await service.start();
  host = {
    display: await Display.open(screen.display),
    icon: [],
    automated: false,
    browser: { program, crashDumps: join(folder, "crashes"), windowClass: "nuvelo-mail" },
    openUrl: (address) => opened.push(address),
  };
});

afterAll(async () => {
  host?.display.close();
  service.close();
  await screen?.stop();
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
});

function openReport(): ViewerWindow {
  const path = join(folder, "report.pdf");
  writeFileSync(path, pdfWithLink("https://example.org/from-pdf"));
  const title = "รายงาน.pdf — Nuvelo Mail";
  return new ViewerWindow(host, { path, title, width: 1000, height: 820, background: "#525659" });
}

test("a PDF is shown under its own title; its links open outside", async () => {
  const viewer = openReport();
  await eventually(() => titles().includes("รายงาน.pdf — Nuvelo Mail"));
  await eventually(() => {
    execFileSync("xdotool", ["mousemove", "600", "400", "click", "1", "sleep", "0.2"]);
    return opened.length > 0;
  });
  expect(new Set(opened)).toEqual(new Set(["https://example.org/from-pdf"]));
  // The browser sets its own title again after a click on a link, and the window puts ours back.
  await expect.poll(titles).toEqual(["รายงาน.pdf — Nuvelo Mail"]);
  viewer.hide();
  await eventually(() => titles().length === 0);
  viewer.focus();
  await eventually(() => titles().length === 1);
  // The last request wins, however quickly it follows the previous one.
  for (const delay of [0, 3, 10]) {
    for (const wish of ["hide", "focus", "hide", "focus"] as const) {
      viewer[wish]();
      await new Promise((resolve) => setTimeout(resolve, delay));
    }
    await new Promise((resolve) => setTimeout(resolve, 200));
    await eventually(() => titles().length === 1);
  }
  const closed = new Promise<void>((resolve) => viewer.onClosed(resolve));
  execFileSync("xdotool", ["key", "Escape"]);
  await closed;
  expect(viewer.destroyed).toBe(true);
});

test("a sign-in ends at its redirect, keeps its cookies and reports being closed", async () => {
  const options: SignInOptions = {
    url: `${service.url}/start`,
    redirectUrl: "http://127.0.0.1:9/callback",
    titlePrefix: "Demo — sign in",
    partition: "demo",
    timeoutMs: 20_000,
    width: 520,
    height: 680,
  };
  const profile = join(folder, "demo");
  const first = openSignIn(host, profile, options);
  const title = `Demo — sign in (${new URL(service.url).host})`;
  await eventually(() => titles().includes(title));
  await new Promise((resolve) => setTimeout(resolve, 300));
  // The browser's own window shows briefly before it is taken over, so this waits for it to go.
  expect(titles().filter((each) => each !== title)).toEqual([]);
  expect(await first).toEqual({ ok: true, url: "http://127.0.0.1:9/callback?code=1#x" });

  // Two at once, such as the user's own and a plug-in's.
  const known = { ...options, url: `${service.url}/known`, showWhenNeeded: true };
  const both = await Promise.all([openSignIn(host, profile, known), openSignIn(host, profile, known)]);
  const reached = { ok: true, url: "http://127.0.0.1:9/callback?code=2" };
  expect(both).toEqual([reached, reached]);
  expect(service.calls.at(-1)!.headers.cookie).toBe("person=1");

  const failed = openSignIn(host, profile, { ...options, url: "http://127.0.0.1:9/" });
  expect(await failed).toEqual({ ok: false, error: "load-failed" });
  // The window shows even if its page doesn't arrive.
  const slow = openSignIn(host, profile, { ...options, url: `${service.url}/slow`, timeoutMs: 20_000 });
  await eventually(() => service.calls.at(-1)!.path === "/slow");
  await eventually(() => titles().includes(title));
  expect(await slow).toEqual({ ok: false, error: "timeout" });
  const late = openSignIn(host, profile, { ...options, timeoutMs: 100 });
  expect(await late).toEqual({ ok: false, error: "timeout" });
  const closed = openSignIn(host, profile, options);
  await eventually(() => titles().length > 0);
  execFileSync("xdotool", ["key", "alt+F4"]);
  expect(await closed).toEqual({ ok: false, error: "cancelled" });

  // Deleting the profile ends its sign-ins, which would otherwise write their cookies again.
  const unwanted = [openSignIn(host, profile, known), openSignIn(host, profile, known)];
  await new Promise(setImmediate);
  await deleteProfile(profile);
  expect(await Promise.all(unwanted)).toMatchObject([{ error: "cancelled" }, { error: "cancelled" }]);
  expect(existsSync(profile)).toBe(false);
});

test("a window fits on the screen even if no window manager sees to that", async () => {
  execFileSync("openbox", ["--exit"]);
  const viewer = openReport();
  const search = ["search", "--onlyvisible", "--class", "nuvelo-mail"];
  const size = () => spawnSync("xdotool", [...search, "getwindowgeometry"], { encoding: "utf8" }).stdout;
  await expect.poll(size).toContain("1000x728");
  const closed = new Promise<void>((resolve) => viewer.onClosed(resolve));
  viewer.close();
  await closed;
});

/** One page that is covered by a single link. */
function pdfWithLink(address: string): string {
  const objects = [
    "<< /Type /Catalog /Pages 2 0 R >>",
    "<< /Type /Pages /Kids [3 0 R] /Count 1 >>",
    "<< /Type /Page /Parent 2 0 R /MediaBox [0 0 612 792] /Annots [4 0 R] >>",
    `<< /Type /Annot /Subtype /Link /Rect [0 0 612 792] /A << /S /URI /URI (${address}) >> >>`,
  ];
  let file = "%PDF-1.4\n";
  const places = objects.map((object, i) => {
    const place = file.length;
    file += `${i + 1} 0 obj\n${object}\nendobj\n`;
    return `${String(place).padStart(10, "0")} 00000 n \n`;
  });
  const table = `xref\n0 5\n0000000000 65535 f \n${places.join("")}trailer << /Size 5 /Root 1 0 R >>\n`;
  return `${file}${table}startxref\n${file.length}\n%%EOF\n`;
}
