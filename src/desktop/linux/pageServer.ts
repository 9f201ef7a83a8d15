import { readdir, readFile } from "node:fs/promises";
import { createServer, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { extname, join } from "node:path";

export const PAGE_ORIGIN = "http://nuvelo.localhost";

/**
 * All that the main window's browser can reach by itself: a proxy on this machine that has the page's own files and
 * refuses everything else. So the browser loads the page while the core still reads the rest of the program, and keeps
 * the scripts compiled for the next start.
 */
export interface PageServer {
  port: number;
  close(): void;
}

interface PageFile {
  headers: Record<string, string>;
  body: Buffer;
}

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

export async function startPageServer(folder: string): Promise<PageServer> {
  const files = readPage(folder);
  const server = createServer(async ({ method, url }, response) => {
    const wanted = method === "GET" && url?.startsWith(`${PAGE_ORIGIN}/`) ? new URL(url) : null;
    if (!wanted) return refuse(response, 403);
    const path = wanted.pathname === "/" ? "/index.html" : wanted.pathname;
    const file = await files.then((files) => files.get(path)).catch(() => null);
    if (file) response.writeHead(200, file.headers).end(file.body);
    else refuse(response, 404);
  });
  await new Promise<void>((resolve, reject) => {
    server.once("error", reject).listen(0, "127.0.0.1", resolve).unref();
  });
  return { port: (server.address() as AddressInfo).port, close: () => server.close() };
}

const refuse = (response: ServerResponse, status: number) => response.writeHead(status).end();

/** The built page, read once: the window loads it from memory, whatever happens to the files meanwhile. */
async function readPage(folder: string): Promise<Map<string, PageFile>> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  const paths = entries.filter((entry) => entry.isFile()).map((entry) => join(entry.parentPath, entry.name));
  const files = paths.map(async (path): Promise<[string, PageFile]> => {
    const isDocument = extname(path) === ".html";
    const headers = {
      "content-type": TYPES[extname(path)] ?? "application/octet-stream",
      // All other names change with their content.
      "cache-control": isDocument ? "no-store" : "max-age=31536000, immutable",
      "x-content-type-options": "nosniff",
      ...(isDocument && { "content-security-policy": SANDBOX }),
    };
    return [path.slice(folder.length), { headers, body: await readFile(path) }];
  });
  return new Map(await Promise.all(files));
}
