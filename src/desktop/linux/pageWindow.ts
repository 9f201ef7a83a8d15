import type { BrowserOptions } from "./browser";
import type { DevTools, DevToolsSession } from "./devtools";
import type { Display } from "./display";

/** The services that every window needs from the desktop that opens it. */
export interface PageWindowHost {
  display: Display;
  icon: number[];
  /** Keeps the window off the user's screen, for automated runs. */
  automated: boolean;
  browser: Pick<BrowserOptions, "program" | "windowClass" | "crashDumps" | "debuggingPort">;
  openUrl: (address: string) => void;
}

/** The browser's print dialog, which it reports as a window. Pages can't open this address. */
export const PRINT_PREVIEW_URL = "chrome://print/";

/** Connects to the browser's first page. Other windows are closed as they open, and `openUrl` gets their addresses. */
export async function attachPage(tools: DevTools, openUrl = (_address: string) => {}) {
  const { browserSession } = tools;
  const { targetId } = await new Promise<{ targetId: string }>((resolve, reject) => {
    browserSession.on(
      "Target.targetCreated",
      ({ targetInfo }) => targetInfo.type === "page" && resolve(targetInfo),
    );
    browserSession.send("Target.setDiscoverTargets", { discover: true }).catch(reject);
  });
  const { sessionId } = await browserSession.send("Target.attachToTarget", { targetId, flatten: true });
  refuseNewWindows(browserSession, targetId, openUrl);
  return { session: tools.session(sessionId), targetId };
}

/** Sets the colour, given as "#rrggbb", that shows where the page has drawn nothing. */
export async function paintBackground(session: DevToolsSession, colour: string): Promise<void> {
  const [r, g, b] = [1, 3, 5].map((at) => Number.parseInt(colour.slice(at, at + 2), 16));
  const color = { r: r!, g: g!, b: b!, a: 1 };
  await session.send("Emulation.setDefaultBackgroundColorOverride", { color }).catch(() => {});
}

function refuseNewWindows(
  browserSession: DevToolsSession,
  ownTargetId: string,
  openUrl: (address: string) => void,
): void {
  const refused = new Set<string>();
  const judge = ({ type, targetId, url }: { type: string; targetId: string; url: string }) => {
    // A window that has just been created may not have its address yet.
    if (type !== "page" || targetId === ownTargetId || url === "" || refused.has(targetId)) return;
    if (url === PRINT_PREVIEW_URL) return;
    refused.add(targetId);
    openUrl(url);
    browserSession.send("Target.closeTarget", { targetId }).catch(() => {});
  };
  browserSession.on("Target.targetCreated", ({ targetInfo }) => judge(targetInfo));
  browserSession.on("Target.targetInfoChanged", ({ targetInfo }) => judge(targetInfo));
}
