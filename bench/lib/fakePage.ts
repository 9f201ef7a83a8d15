import { join } from "node:path";
import type { Page } from "playwright-core";
import { runnerImport } from "vite";
import type * as Browser from "../../test/page/browser";
import type { FakeOptions } from "../../test/page/fakeCore";
import type * as PageServer from "../../test/page/servePage";

type OpenPage = (options?: FakeOptions, first?: () => void) => Promise<Page>;

/** Measures the real page in a browser, over a made-up mailbox; `first` runs in a page before its own script. */
export async function onFakePages<Result>(measure: (open: OpenPage) => Promise<Result>): Promise<Result> {
  const { servePage } = await load<typeof PageServer>("servePage.ts");
  const { openBrowser } = await load<typeof Browser>("browser.ts");
  process.env.NODE_ENV = "production";
  const site = await servePage();
  const browser = await openBrowser();
  try {
    return await measure(async (options = {}, first = () => {}) => {
      const page = await browser.newPage({ viewport: { width: 1320, height: 840 } });
      await page.addInitScript((fakeOptions) => Object.assign(globalThis, { fakeOptions }), options);
      await page.addInitScript(first);
      await page.goto(site.url);
      await page.locator("[role=row]").first().waitFor();
      return page;
    });
  } finally {
    await browser.close();
    await site.close();
  }
}

/** These build the page by its own sources, so they can't be part of this bundle. */
async function load<Module>(file: string): Promise<Module> {
  return (await runnerImport<Module>(join(process.cwd(), "test", "page", file))).module;
}
