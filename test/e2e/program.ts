import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll } from "vitest";
import { startDisplay, type TestDisplay } from "../display";
import { RunningProgram } from "../runProgram";
import { mailServers } from "../servers/mailServers";

/** One program for the tests of a file, with a folder and a screen of its own; all of it ends with them. */

export const userData = mkdtempSync(join(tmpdir(), "nuvelo-e2e-"));
export let program: RunningProgram;
let display: TestDisplay | undefined;

/** Starts the program, or starts it again over what it has stored. */
export async function startProgram(): Promise<void> {
  display ??= await startDisplay();
  const { caPath: ca } = mailServers();
  program = await RunningProgram.start({ userData, display: display.display, ca });
  program.page.setDefaultTimeout(30_000);
}

export const button = (name: string | RegExp) =>
  program.page.getByRole("button", { name, exact: true }).filter({ visible: true }).first();
export const editor = () => program.page.locator(".tiptap");

afterAll(async () => {
  await program?.stop();
  await display?.stop();
  rmSync(userData, { recursive: true, force: true });
});
