import type { PageScreenshot } from "../desktop";
import type { DevToolsSession } from "./devtools";

/** The page as it looks now. Each encoding takes a new screenshot, since only the browser can scale and compress. */
export async function takeScreenshot(session: DevToolsSession | null): Promise<PageScreenshot | null> {
  if (!session) return null;
  const { cssLayoutViewport } = await session.send("Page.getLayoutMetrics");
  const { clientWidth: width, clientHeight: height } = cssLayoutViewport;
  if (width === 0 || height === 0) return null;
  return {
    width,
    height,
    async encode(type, options = {}) {
      const scale = Math.min(1, (options.width ?? width) / width);
      const { data } = await session.send("Page.captureScreenshot", {
        format: type === "image/png" ? "png" : "jpeg",
        quality: options.quality,
        clip: { x: 0, y: 0, width, height, scale },
      });
      const bytes = Buffer.from(data, "base64");
      return { bytes, width: Math.round(width * scale), height: Math.round(height * scale) };
    },
  };
}
