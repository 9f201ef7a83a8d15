import type { Frame, Page } from "playwright-core";
import { pluginFileUrl } from "../../src/common/plugins/pluginUrls";

/** A plug-in's page in the program's window, once it has loaded and completed its handshake. */
export async function pluginFrame(page: Page, pluginId: string, path = "__bg.html"): Promise<Frame> {
  const address = pluginFileUrl(pluginId, path);
  for (;;) {
    const frame = page.frames().find((found) => found.url() === address);
    if (frame) {
      const ready = frame.waitForLoadState().then(() => frame.evaluate("nuvelo.host.ready()"));
      // One that was just removed may still be listed, and never answers.
      const isThere = ready.then(
        () => true,
        () => false,
      );
      if (await Promise.race([isThere, page.waitForTimeout(2000).then(() => false)])) return frame;
    }
    await page.waitForTimeout(20);
  }
}
