import { spawn } from "node:child_process";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { chromium } from "playwright-core";
import { findBrowser } from "../src/desktop/linux/findBrowser.mjs";
import { startDisplay } from "../test/display";
import { freePorts } from "../test/fixtures/loopback";
import { RunningProgram } from "../test/runProgram";
import { percentile } from "./lib/percentile";

/** The time at which the first screen after the "Starting" notice was painted. */
const FIRST_SCREEN = `new Promise((resolve) => {
  new PerformanceObserver((list, observer) => {
    const screen = list.getEntries().find(({ element }) => !/^Starting/.test(element?.textContent ?? "Starting"));
    if (!screen) return;
    observer.disconnect();
    resolve(performance.timeOrigin + screen.startTime);
  }).observe({ type: "largest-contentful-paint", buffered: true });
})`;
const FIRST_PAINT = `new Promise((resolve) => {
  const look = () => {
    const paint = performance.getEntriesByName("first-paint")[0];
    if (paint) resolve(performance.timeOrigin + paint.startTime);
    else requestAnimationFrame(look);
  };
  look();
})`;

/** Both have painted by then, so the measuring tools can attach without slowing them down. */
const ALONE_MS = 2000;

const median = (times: number[]) => Math.round(percentile(times, 0.5));

/** Measures launch to a responsive window, against the bare browser's first paint. Both are warm starts. */
export async function run({ rounds = 7 } = {}) {
  const display = await startDisplay();
  const folder = mkdtempSync(join(tmpdir(), "nuvelo-start-"));
  const ours: number[] = [];
  const bare: number[] = [];
  try {
    for (let round = 0; round <= rounds; round++) {
      const program = await programStart(join(folder, "program"), display.display);
      const browser = await browserStart(join(folder, "browser"), display.display);
      if (round === 0) continue;
      ours.push(program);
      bare.push(browser);
    }
  } finally {
    await display.stop();
    rmSync(folder, { recursive: true, force: true });
  }
  return {
    figures: { usableWindowMs: median(ours), overBareBrowserMs: median(ours) - median(bare) },
    beside: { bareBrowserFirstPaintMs: median(bare) },
  };
}

async function programStart(userData: string, display: string): Promise<number> {
  const started = Date.now();
  const program = await RunningProgram.start({ userData, display, aloneMs: ALONE_MS });
  const usable = Number(await program.page.evaluate(FIRST_SCREEN));
  await program.stop();
  return usable - started;
}

async function browserStart(profile: string, display: string): Promise<number> {
  const { port } = await freePorts("port");
  const started = Date.now();
  const root = process.getuid?.() === 0 ? ["--no-sandbox", "--test-type"] : [];
  const child = spawn(
    findBrowser()!,
    [
      ...root,
      `--remote-debugging-port=${port}`,
      `--user-data-dir=${profile}`,
      "--no-first-run",
      "--password-store=basic",
      "--disable-background-networking",
      "--app=data:text/html,<title>bare</title><p>hello",
    ],
    { env: { ...process.env, DISPLAY: display }, stdio: "ignore" },
  );
  await pause(ALONE_MS);
  let painted = 0;
  while (!painted) {
    const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`).catch(() => null);
    const page = browser?.contexts()[0]?.pages()[0];
    if (!browser || !page) continue;
    painted = Number(await page.evaluate(FIRST_PAINT));
    await browser.close();
  }
  const ended = new Promise((resolve) => child.once("exit", resolve));
  child.kill();
  await ended;
  return Math.round(painted - started);
}
