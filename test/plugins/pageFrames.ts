import type { Frame, Page } from "playwright-core";
import { pluginFileUrl } from "../../src/common/plugins/pluginUrls";
import { eventually } from "../fixtures/eventually";

/** A plug-in's page in the program's window, once it has loaded and completed its handshake. */
export function pluginFrame(page: Page, pluginId: string, path = "__bg.html"): Promise<Frame> {
  const address = pluginFileUrl(pluginId, path);
  return eventually(async () => {
    const frame = page.frames().find((found) => found.url() === address);
    const ready = frame?.waitForLoadState().then(() => frame.evaluate("nuvelo.host.ready()"));
    // One that was just removed may still be listed, and never answers.
    const isThere = ready?.then(
      () => true,
      () => false,
    );
    return (await Promise.race([isThere, page.waitForTimeout(2000).then(() => false)])) && frame;
  });
}
