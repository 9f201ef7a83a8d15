import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { startDisplay } from "../test/display";
import { accountOn, RunningProgram } from "../test/runProgram";
import { fillMaildir } from "../test/servers/fillMaildir";
import { startMailServers } from "../test/servers/mailServers";
import { percentile } from "./lib/percentile";
import { changeOneRow, openNext, scrollThrough, watchTasks } from "./page/measures";

interface Options {
  /** Rows that are loaded when one of them changes. */
  rows?: number;
  /** Rows to scroll through. */
  scrolled?: number;
}

const ROUNDS = 9;
/** How long the page waits for further changes before it reloads the list. */
const CHANGES_WAIT_MS = 300;

/** Measures how fast the window responds with a long list, using the real program, window and mail server. */
export async function run({ rows = 2000, scrolled = 5000 }: Options = {}) {
  const servers = await startMailServers();
  const display = await startDisplay();
  const userData = mkdtempSync(join(tmpdir(), "nuvelo-ui-"));
  const program = await RunningProgram.start({ userData, display: display.display, ca: servers.caPath });
  const { page } = program;
  try {
    const user = servers.addUser("reader");
    fillMaildir(servers.maildir(user), scrolled + 500, { minutesApart: 2 });
    await servers.deliver(user, ...Array.from({ length: ROUNDS }, (_, issue) => newsletter(issue)));
    await program.ask("accounts", "add", accountOn(servers, user, "Reader"));
    await settled(program, scrolled + 500 + ROUNDS);
    // Dismiss the setup wizard and, after a long sort, the notice that the mail is sorted.
    await page.keyboard.press("Escape");
    const sorted = page.getByRole("button", { name: "Done" });
    if (await sorted.isVisible()) await sorted.click();
    const backToTop = async () => {
      await page
        .getByRole("button", { name: /^Inbox/ })
        .first()
        .click();
      await page.getByRole("tab", { name: "All" }).click();
      await page.locator("[role=row]", { hasText: "Issue 0" }).waitFor();
    };

    await backToTop();
    const opened = await series(() => page.evaluate(openNext));
    await backToTop();
    const scrolling = await page.evaluate(scrollThrough, scrolled);
    await backToTop();
    await page.evaluate(scrollThrough, rows);
    // From here on the page is never idle.
    await page.evaluate(watchTasks);
    const changes = await series(() => page.evaluate(changeOneRow, CHANGES_WAIT_MS));
    return {
      figures: {
        [`one change among ${rows} rows painted ms`]: median(changes.map(({ painted }) => painted)),
        "longest task of that ms": median(changes.map(({ task }) => task)),
        "100 KB newsletter opened ms": median(opened),
        [`frames over 50 ms in ${scrolled} rows`]: scrolling.slow,
        "slowest of them ms": scrolling.slowest,
      },
    };
  } finally {
    await program.stop();
    await display.stop();
    await servers.stop();
    rmSync(userData, { recursive: true, force: true });
  }
}

/** Waits until all mail has arrived and the background work has finished. */
async function settled(program: RunningProgram, messages: number): Promise<void> {
  for (let quiet = 0; quiet < 4; ) {
    await pause(500);
    const [account] = await program.ask("accounts", "list");
    const folders = await program.ask("folders", "list", account!.id);
    const inbox = folders.find((folder) => folder.role === "inbox");
    const newest = await program.ask("messages", "list", { role: "inbox", limit: ROUNDS });
    const status = await program.ask("sync", "status");
    const sorting = await program.ask("sorting", "status");
    const isQuiet =
      inbox?.totalCount === messages &&
      newest.every((message) => message.bodyCached) &&
      !status[account!.id]?.syncing &&
      sorting.phase !== "sorting";
    quiet = isQuiet ? quiet + 1 : 0;
  }
}

function newsletter(issue: number): string {
  const story =
    '<td style="padding:12px;background:#fff"><h2 style="color:#223">A story</h2>\n' +
    `<p style="color:#444">${"Words of a newsletter that nobody reads to its end.\n".repeat(6)}</p>\n` +
    '<a href="https://news.example/story">Read on</a></td>\n';
  return [
    "From: The Morning Post <hello@morningpost.example>",
    `Subject: Issue ${issue}`,
    `Message-ID: <issue-${issue}@morningpost.example>`,
    `Date: ${new Date().toUTCString()}`,
    "MIME-Version: 1.0",
    "Content-Type: text/html; charset=utf-8",
    "",
    `<table bgcolor="#eeeeee">${`<tr>${story}${story}</tr>`.repeat(105)}</table><p>End of issue ${issue}.</p>`,
  ].join("\r\n");
}

async function series<T>(measure: () => Promise<T>): Promise<T[]> {
  const results: T[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    // Let the work started by the last round finish before the next one.
    await pause(600);
    results.push(await measure());
  }
  return results;
}

const median = (values: number[]) => Math.round(percentile(values, 0.5));
