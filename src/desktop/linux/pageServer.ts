import { randomUUID } from "node:crypto";
import { readdir, readFile } from "node:fs/promises";
import type { IncomingMessage, ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { extname, join } from "node:path";
import type { PageResponse } from "../desktop";

export const PAGE_ORIGIN = "http://nuvelo.localhost";

// An import would also load all of `fetch`, which delays the browser's start by 35 ms.
const { createServer } = process.getBuiltinModule("node:http");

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

/** The page may run scripts and use local storage, but can't open windows or navigate a parent frame. */
const SANDBOX = "sandbox allow-scripts allow-same-origin allow-forms allow-modals allow-downloads";

/** A response that the browser hasn't fetched by then belongs to a frame that is gone. */
const SERVE_ONCE_MS = 30_000;

/**
 * The only server that the main window's browser can reach directly: a local proxy that serves the page's own files
 * and refuses everything else. It lets the browser load the page while the core is still starting, and cache its
 * files for the next start.
 */
export class PageServer {
  port = 0;
  /** Whether a browser has requested the page. */
  isReached = false;
  /**
   * Set when a policy on this machine sends the browser to another proxy. The core then answers the page's requests
   * itself.
   */
  isBypassed = false;
  private readonly files: Promise<Map<string, PageResponse>>;
  /** Keyed by address. */
  private readonly oneTimeResponses = new Map<string, PageResponse>();
  private readonly server = createServer((request, response) => this.serve(request, response));

  constructor(folder: string) {
    this.files = readPage(folder);
    this.files.catch((error) => console.error("[desktop] the page can't be read:", error));
  }

  async start(): Promise<void> {
    const { server } = this;
    await new Promise<void>((resolve, reject) => {
      server.once("error", reject).listen(0, "127.0.0.1", resolve).unref();
    });
    this.port = (server.address() as AddressInfo).port;
  }

  close(): void {
    this.server.close();
  }

  /** Returns a secret address at which the browser can fetch the response once. */
  serveOnce(response: PageResponse): string {
    const url = `${PAGE_ORIGIN}/${randomUUID()}`;
    this.oneTimeResponses.set(url, response);
    setTimeout(() => this.oneTimeResponses.delete(url), SERVE_ONCE_MS).unref();
    return url;
  }

  async takeResponse(url: string): Promise<PageResponse> {
    const oneTime = this.oneTimeResponses.get(url);
    this.oneTimeResponses.delete(url);
    if (oneTime) return oneTime;
    const { pathname } = new URL(url);
    return (await this.files).get(pathname === "/" ? "/index.html" : pathname) ?? NOT_FOUND;
  }

  private async serve({ method, url }: IncomingMessage, response: ServerResponse): Promise<void> {
    const isOurs = method === "GET" && url?.startsWith(`${PAGE_ORIGIN}/`);
    this.isReached ||= Boolean(isOurs);
    const { status, headers, body } = isOurs ? await this.takeResponse(url!).catch(() => NOT_FOUND) : REFUSED;
    response.writeHead(status, headers).end(body);
  }
}

const NOT_FOUND: PageResponse = { status: 404, headers: {}, body: Buffer.alloc(0) };
const REFUSED: PageResponse = { ...NOT_FOUND, status: 403 };

/** The built page, read once: the window loads it from memory, whatever happens to the files meanwhile. */
async function readPage(folder: string): Promise<Map<string, PageResponse>> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  const paths = entries.filter((entry) => entry.isFile()).map((entry) => join(entry.parentPath, entry.name));
  const files = paths.map(async (path): Promise<[string, PageResponse]> => {
    const isDocument = extname(path) === ".html";
    const headers = {
      "content-type": TYPES[extname(path)] ?? "application/octet-stream",
      // The names of all other files change with their content.
      "cache-control": isDocument ? "no-store" : "max-age=31536000, immutable",
      "x-content-type-options": "nosniff",
      ...(isDocument && { "content-security-policy": SANDBOX }),
    };
    return [path.slice(folder.length), { status: 200, headers, body: await readFile(path) }];
  });
  return new Map(await Promise.all(files));
}
