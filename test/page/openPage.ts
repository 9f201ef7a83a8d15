import type { Browser, Page } from "playwright-core";
import { afterAll, afterEach, beforeAll } from "vitest";
import { pressLikeAHand } from "../pressLikeAHand";
import { openBrowser } from "./browser";
import { PageCore, type PageOptions } from "./pageCore";
import { servePage } from "./servePage";

interface PageLook {
  width?: number;
  height?: number;
  colorScheme?: "dark";
}

let site: Awaited<ReturnType<typeof servePage>>;
let browser: Browser;

/** The page that the current test has opened, and the program behind it. */
export let page: Page;
export let core: PageCore;

beforeAll(async () => {
  [site, browser] = await Promise.all([servePage(), openBrowser()]);
});
afterEach(closePage);
afterAll(async () => {
  await browser?.close();
  await site?.close();
});

async function closePage(): Promise<void> {
  await page.close();
  await core.close();
}

/** Opens the program's page over a made-up mailbox, which `prepare` can change first. */
export async function openPage(
  options: PageOptions = {},
  { width = 1320, height = 840, colorScheme }: PageLook = {},
  prepare?: (core: PageCore) => void,
): Promise<void> {
  if (page && !page.isClosed()) await closePage();
  core = await PageCore.start(options);
  prepare?.(core);
  page = await browser.newPage({ viewport: { width, height }, colorScheme });
  await core.connect(page);
  await page.addInitScript(pressLikeAHand);
  await page.goto(site.url);
}

/** The arguments of each request that the page has sent to the core on a channel. */
export const asked = async (channel: string) =>
  core.requests.filter((request) => request.channel === channel).map(({ args }) => args);

/** The same for requests that have one argument. */
export const given = async (channel: string) => (await asked(channel)).map(([argument]) => argument);
