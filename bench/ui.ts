import { onFakePages } from "./lib/fakePage";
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
  return onFakePages(async (openPage) => {
    /** The made-up core answers on the page's own thread, so its mailbox is no larger than a measurement needs. */
    const open = (messages: number) => openPage({ messages }, watchTasks);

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
  });
}

async function series<T>(times: number, measure: () => Promise<T>): Promise<T[]> {
  const results: T[] = [];
  for (let n = 0; n < times; n++) results.push(await measure());
  return results;
}

function median(list: number[]): number {
  return Math.round([...list].sort((a, b) => a - b)[list.length >> 1]!);
}
