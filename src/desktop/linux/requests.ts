import type { PageRequest, PageResponse } from "../desktop";
import type { DevTools, DevToolsSession } from "./devtools";

/**
 * Null refuses the request, "load" lets the browser load it, and `loadFrom` lets the browser load another address
 * instead, which the page doesn't learn.
 */
type Reply = PageResponse | "load" | { loadFrom: string } | null;
export type RequestHandler = (request: PageRequest) => Promise<Reply>;

/** Scripts for frames of other origins. Both run before the frame's own scripts. */
export interface FrameScripts {
  /** Runs out of the reach of the frame's own scripts. */
  isolated: string;
  /** Runs in the same context as those scripts, to change which APIs they can use. */
  shared: string;
}

/** Handles all requests of the session's page and its frames. Those without an answer are refused. */
export async function interceptRequests(
  tools: DevTools,
  session: DevToolsSession,
  handleRequest: RequestHandler,
  frameScripts?: FrameScripts,
): Promise<void> {
  /** By frame id. A frame is known by the address it was opened with, wherever it navigates afterwards. */
  const firstAddresses = new Map<string, string>();

  // A cross-origin frame runs in its own process, which is paused until its requests are intercepted too.
  session.on("Target.attachedToTarget", async ({ sessionId, targetInfo }) => {
    const frame = tools.session(sessionId);
    const answerFrame: RequestHandler = (request) =>
      handleRequest({ ...request, frame: firstAddresses.get(targetInfo.targetId) });
    // Not every attached target has a page.
    await Promise.allSettled([
      interceptRequests(tools, frame, answerFrame, frameScripts),
      frame.send("Page.enable"),
      frameScripts && addScripts(frame, frameScripts),
    ]);
    await frame.send("Runtime.runIfWaitingForDebugger").catch(() => {});
  });
  session.on(
    "Fetch.requestPaused",
    async ({ requestId, request: { url, method }, resourceType, frameId }) => {
      if (resourceType === "Document" && !firstAddresses.has(frameId)) firstAddresses.set(frameId, url);
      // The browser loads its own components this way, such as its PDF viewer.
      const reply = url.startsWith("http")
        ? await handleRequest({ url, method, resourceType, frame: firstAddresses.get(frameId) }).catch(
            () => null,
          )
        : "load";
      // The page may have gone while its request was answered.
      await sendReply(session, requestId, reply).catch(() => {});
    },
  );
  await Promise.all([
    session.send("Fetch.enable", { patterns: [{ urlPattern: "*" }] }),
    session.send("Target.setAutoAttach", { autoAttach: true, waitForDebuggerOnStart: true, flatten: true }),
  ]);
}

const addScripts = (frame: DevToolsSession, { isolated, shared }: FrameScripts) =>
  Promise.all([
    frame.send("Page.addScriptToEvaluateOnNewDocument", { source: isolated, worldName: "nuvelo" }),
    frame.send("Page.addScriptToEvaluateOnNewDocument", { source: shared }),
  ]);

async function sendReply(session: DevToolsSession, requestId: string, reply: Reply): Promise<void> {
  if (reply === "load") await session.send("Fetch.continueRequest", { requestId });
  else if (!reply) await session.send("Fetch.failRequest", { requestId, errorReason: "Aborted" });
  else if ("loadFrom" in reply)
    await session.send("Fetch.continueRequest", { requestId, url: reply.loadFrom });
  else {
    await session.send("Fetch.fulfillRequest", {
      requestId,
      responseCode: reply.status,
      responseHeaders: Object.entries(reply.headers).map(([name, value]) => ({ name, value })),
      body: Buffer.from(reply.body).toString("base64"),
    });
  }
}
