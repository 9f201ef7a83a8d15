import { readdirSync, readFileSync } from "node:fs";
import { extname, join } from "node:path";
import type { PageAnswer, PageRequest } from "../desktop";
import { fetchPicture } from "../remotePictures";
import type { DevTools, DevToolsSession } from "./devtools";

export const PAGE_ORIGIN = "https://nuvelo.localhost";

const TYPES: Record<string, string> = {
  ".html": "text/html; charset=utf-8",
  ".js": "text/javascript; charset=utf-8",
  ".css": "text/css; charset=utf-8",
  ".svg": "image/svg+xml",
  ".png": "image/png",
  ".ico": "image/x-icon",
  ".woff2": "font/woff2",
  ".json": "application/json",
};

/** The page may run scripts and keep local storage; it can open no window and lead no frame's owner elsewhere. */
const SANDBOX = "sandbox allow-scripts allow-same-origin allow-forms allow-modals allow-downloads";

/** The built page, read once: the window loads it from memory, whatever happens to the files meanwhile. */
export function readPage(folder: string): Map<string, PageAnswer> {
  const files = new Map<string, PageAnswer>();
  for (const entry of readdirSync(folder, { recursive: true, withFileTypes: true })) {
    if (!entry.isFile()) continue;
    const path = join(entry.parentPath, entry.name);
    const headers: Record<string, string> = {
      "content-type": TYPES[extname(path)] ?? "application/octet-stream",
      "cache-control": "no-store",
      "x-content-type-options": "nosniff",
    };
    if (path.endsWith(".html")) headers["content-security-policy"] = SANDBOX;
    files.set(path.slice(folder.length).replaceAll("\\", "/"), {
      status: 200,
      headers,
      body: readFileSync(path),
    });
  }
  return files;
}

export type Answerer = (request: PageRequest) => Promise<PageAnswer | null>;

/** Answers every request that the session's page and its frames make; what nobody answers is refused. */
export async function answerRequests(
  tools: DevTools,
  session: DevToolsSession,
  answer: Answerer,
): Promise<void> {
  // A frame of another origin lives in a process of its own, which waits until its requests are answered too.
  session.on("Target.attachedToTarget", async ({ sessionId }) => {
    const frame = tools.session(sessionId);
    await answerRequests(tools, frame, answer).catch(() => {});
    await frame.send("Runtime.runIfWaitingForDebugger").catch(() => {});
  });
  session.on("Fetch.requestPaused", async ({ requestId, request, resourceType }) => {
    if (!request.url.startsWith("http")) {
      // The browser's own parts, such as its viewer for PDF.
      session.send("Fetch.continueRequest", { requestId }).catch(() => {});
      return;
    }
    const found = await answer({ url: request.url, method: request.method, kind: resourceType }).catch(
      () => null,
    );
    const reply = found
      ? session.send("Fetch.fulfillRequest", {
          requestId,
          responseCode: found.status,
          responseHeaders: Object.entries(found.headers).map(([name, value]) => ({ name, value })),
          body: Buffer.from(found.body).toString("base64"),
        })
      : session.send("Fetch.failRequest", { requestId, errorReason: "Aborted" });
    // The page may have gone while its request was answered.
    await reply.catch(() => {});
  });
  await Promise.all([
    session.send("Fetch.enable", { patterns: [{ urlPattern: "*" }] }),
    session.send("Target.setAutoAttach", { autoAttach: true, waitForDebuggerOnStart: true, flatten: true }),
  ]);
}

export function pageAnswerer(files: Map<string, PageAnswer>, others: Answerer | undefined): Answerer {
  return async (request) => {
    const url = new URL(request.url);
    if (url.origin !== PAGE_ORIGIN) return (await others?.(request)) ?? fetchPicture(request);
    return (
      files.get(url.pathname === "/" ? "/index.html" : decodeURIComponent(url.pathname)) ?? {
        status: 404,
        headers: { "content-type": "text/plain" },
        body: Buffer.from("Not found"),
      }
    );
  };
}
