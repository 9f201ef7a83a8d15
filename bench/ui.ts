import { join } from "node:path";
import { runnerImport } from "vite";
import type * as Browser from "../test/page/browser";
import type * as PageServer from "../test/page/servePage";
import { changeOneRow, openNewsletter, scrollThrough, watchTasks } from "./page/measures";

interface Options {
  /** Rows that are loaded when one of them changes. */
  rows?: number;
  /** Rows to scroll through. */
  scrolled?: number;
}

/** For so long the page waits for further changes before it reads the list again. */
const WAIT_MS = 300;

/** How quickly the page answers with much mail in the list: the real page in a browser, over a made-up mailbox. */
export async function run({ rows = 2000, scrolled = 5000 }: Options = {}) {
  const { servePage } = await load<typeof PageServer>("servePage.ts");
  const { openBrowser } = await load<typeof Browser>("browser.ts");
  process.env.NODE_ENV = "production";
  const site = await servePage();
  const browser = await openBrowser();
  try {
    /** The made-up core answers on the page's own thread, so its mailbox is no larger than a measurement needs. */
    const open = async (messages: number) => {
      const page = await browser.newPage({ viewport: { width: 1320, height: 840 } });
      await page.addInitScript((fakeOptions) => Object.assign(globalThis, { fakeOptions }), { messages });
      await page.addInitScript(watchTasks);
      await page.goto(site.url);
      await page.locator("[role=row]").first().waitFor();
      return page;
    };

    const reader = await open(400);
    const opened = await series(9, () => reader.evaluate(openNewsletter));
    await reader.close();
    const scroller = await open(scrolled * 2);
    const scrolling = await scroller.evaluate(scrollThrough, scrolled);
    await scroller.close();
    const list = await open(rows * 2);
    await list.evaluate(scrollThrough, rows);
    const changes = await series(9, () => list.evaluate(changeOneRow));
    return {
      figures: {
        [`one change among ${rows} rows painted ms`]: median(changes.map(({ painted }) => painted - WAIT_MS)),
        "longest task of that ms": median(changes.map(({ task }) => task)),
        "100 KB newsletter opened ms": median(opened),
        [`frames over 50 ms in ${scrolled} rows`]: scrolling.slow,
        "slowest of them ms": scrolling.slowest,
      },
    };
  } finally {
    await browser.close();
    await site.close();
  }
}

/** These build the page by its own sources, so they can't be part of this bundle. */
async function load<Module>(file: string): Promise<Module> {
  return (await runnerImport<Module>(join(process.cwd(), "test", "page", file))).module;
}

async function series<T>(times: number, measure: () => Promise<T>): Promise<T[]> {
  const results: T[] = [];
  for (let n = 0; n < times; n++) results.push(await measure());
  return results;
}

function median(list: number[]): number {
  return Math.round([...list].sort((a, b) => a - b)[list.length >> 1]!);
}
