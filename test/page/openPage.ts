import type { Browser, Page } from "playwright-core";
import { afterAll, afterEach, beforeAll, vi } from "vitest";
import { openBrowser } from "./browser";
import type { FakeCore, FakeOptions } from "./fakeCore";
import { servePage } from "./servePage";

declare global {
  var fakeCore: FakeCore;
}

interface PageLook {
  width?: number;
  height?: number;
  colorScheme?: "dark";
}

let site: Awaited<ReturnType<typeof servePage>>;
let browser: Browser;

/** The page that the current test has opened. */
export let page: Page;

vi.setConfig({ testTimeout: 30_000 });
beforeAll(async () => {
  [site, browser] = await Promise.all([servePage(), openBrowser()]);
}, 60_000);
afterEach(() => page.close());
afterAll(async () => {
  await browser?.close();
  await site?.close();
});

/** Opens the program's page over a made-up mailbox. */
export async function openPage(
  options: FakeOptions = {},
  { width = 1320, height = 840, colorScheme }: PageLook = {},
): Promise<void> {
  page = await browser.newPage({ viewport: { width, height }, colorScheme });
  await page.addInitScript((given) => Object.assign(globalThis, { fakeOptions: given }), options);
  await page.goto(site.url);
}

/** What the page has asked of the core on a channel: the arguments of each request. */
export function asked(channel: string) {
  return page.evaluate(
    (wanted) => fakeCore.requests.filter((request) => request.channel === wanted).map(({ args }) => args),
    channel,
  );
}

/** The same for requests that have one argument. */
export const given = async (channel: string) => (await asked(channel)).map(([argument]) => argument);
