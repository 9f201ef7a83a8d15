import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { startDisplay } from "../test/display";
import { RunningProgram } from "../test/runProgram";
import { percentile } from "./lib/percentile";
import { pasteMail, typingResult, watchKeys } from "./page/typing";

interface Options {
  characters?: number;
  /** Milliseconds between two keystrokes. */
  pause?: number;
  /** Megabytes. */
  pictures?: number;
}

const KB = 1024;
const TEXT = "Thank you for the news, we would like to know more about it. ";
/** No server listens here: the account is only needed as a sender. */
const NOWHERE = { host: "127.0.0.1", port: 9, secure: true };

/** Measures typing latency in a large message, in the real program with autosave running. */
export async function run({ characters = 200, pause = 60, pictures = 10 }: Options = {}) {
  const display = await startDisplay();
  const userData = mkdtempSync(join(tmpdir(), "nuvelo-typing-"));
  const program = await RunningProgram.start({ userData, display: display.display });
  const { page } = program;
  try {
    await page.getByRole("dialog").waitFor();
    const login = { email: "me@example.test", password: "none", provider: "imap" } as const;
    await program.ask("accounts", "add", { ...login, imap: NOWHERE, smtp: NOWHERE });
    await page.keyboard.press("Escape");
    await page.getByRole("button", { name: "Compose", exact: true }).click();
    const editor = page.locator(".tiptap");
    await editor.click();
    const quoted = await page.evaluate(pasteMail, pictures * KB * KB);
    await editor.locator("blockquote").waitFor();
    await page.waitForTimeout(8000);

    await editor.locator("p").first().click();
    await page.keyboard.press("End");
    await page.evaluate(watchKeys);
    for (let n = 0; n < characters; n++) await page.keyboard.type(TEXT[n % TEXT.length]!, { delay: pause });
    await page.waitForTimeout(3500);
    const { times, mostSent, totalSent } = await page.evaluate(typingResult);
    const at = (part: number) => Math.round(percentile(times, part));
    return {
      figures: {
        "key to painted frame p95 ms": at(0.95),
        "median ms": at(0.5),
        "slowest ms": at(1),
        "largest save KB": Math.round(mostSent / KB),
      },
      beside: {
        keys: times.length,
        "all saves KB": Math.round(totalSent / KB),
        "quoted KB": Math.round(quoted / KB),
        "pictures MB": pictures,
      },
    };
  } finally {
    await program.stop();
    await display.stop();
    rmSync(userData, { recursive: true, force: true });
  }
}
