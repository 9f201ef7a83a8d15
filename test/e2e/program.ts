import { execFileSync } from "node:child_process";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Locator } from "playwright-core";
import { afterAll } from "vitest";
import { startDisplay, type TestDisplay } from "../display";
import { RunningProgram } from "../runProgram";
import { mailServers } from "../servers/mailServers";

/** One program for all tests of a file, with its own folder and screen, which are removed afterwards. */

export const userData = mkdtempSync(join(tmpdir(), "nuvelo-e2e-"));
export let program: RunningProgram;
let display: TestDisplay | undefined;

/** Starts the program, or restarts it on its stored data. */
export async function startProgram(): Promise<void> {
  display ??= await startDisplay();
  const { caPath: ca } = mailServers();
  const env = { NUVELOMAIL_TEST_LOOPBACK_PICTURES: "1" };
  program = await RunningProgram.start({ userData, display: display.display, ca, env });
  program.page.setDefaultTimeout(90_000);
}

/** Drags from the middle of one element to that of another with the screen's own mouse. */
export async function drag(from: Locator, to: Locator): Promise<void> {
  const env = { ...process.env, DISPLAY: display!.display };
  const [left, top] = (await program.page.evaluate(
    "[window.screenX, window.screenY + window.outerHeight - window.innerHeight]",
  )) as [number, number];
  const middle = async (element: Locator) => {
    const box = (await element.boundingBox())!;
    return { x: left + box.x + box.width / 2, y: top + box.y + box.height / 2 };
  };
  const [start, end] = [await middle(from), await middle(to)];
  const steps = [0, 0.1, 0.3, 0.5, 0.7, 0.9, 1, 1].flatMap((part) => [
    ...["mousemove", start.x + (end.x - start.x) * part, start.y + (end.y - start.y) * part].map(String),
    ...["sleep", "0.1", ...(part === 0 ? ["mousedown", "1"] : [])],
  ]);
  const dropped = "new Promise((done) => addEventListener('drop', done, { capture: true, once: true }))";
  await program.page.evaluate(`window.dropped = ${dropped}.then(() => {}); void 0`);
  execFileSync("xdotool", [...steps, "mouseup", "1"], { env });
  // The browser ignores keys until the drop has finished.
  await program.page.evaluate("window.dropped");
}

export const button = (name: string | RegExp) =>
  program.page.getByRole("button", { name, exact: true }).filter({ visible: true }).first();
export const editor = () => program.page.locator(".tiptap");

afterAll(async () => {
  await program?.stop();
  await display?.stop();
  rmSync(userData, { recursive: true, force: true });
});
