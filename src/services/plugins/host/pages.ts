import { readFile, stat } from "node:fs/promises";
import { extname, join } from "node:path";
import { escapeHtml } from "../../../common/escapeHtml";
import { PLUGIN_HOSTS, pluginFileAddress, pluginOrigin } from "../../../common/plugins/address";
import { isActivePlugin, type PluginRecord } from "../../../common/records/plugins";
import type { PageAnswer, PageRequest } from "../../../desktop/desktop";
import { safeEntryName } from "../package/zip";

const SDK_PATH = "__sdk/nuvelo-plugin-sdk.js";
const BACKGROUND_PATH = "__bg.html";

const HTML = "text/html; charset=utf-8";
const SCRIPT = "text/javascript; charset=utf-8";
const TYPES: Record<string, string> = {
  ".html": HTML,
  ".htm": HTML,
  ".js": SCRIPT,
  ".mjs": SCRIPT,
  ".css": "text/css; charset=utf-8",
  ".json": "application/json; charset=utf-8",
  ".png": "image/png",
  ".jpg": "image/jpeg",
  ".jpeg": "image/jpeg",
  ".gif": "image/gif",
  ".svg": "image/svg+xml",
  ".webp": "image/webp",
  ".ico": "image/x-icon",
  ".woff": "font/woff",
  ".woff2": "font/woff2",
  ".txt": "text/plain; charset=utf-8",
  ".map": "application/json",
};

interface Resource {
  type: string;
  body: Uint8Array;
}

/**
 * The files of plug-ins, for their frames in the window. Each plug-in has an origin of its own; an answer never tells
 * why there is nothing.
 */
export class PluginPages {
  constructor(
    private readonly getPlugin: (id: string) => PluginRecord | null,
    private readonly sdk: string,
  ) {}

  /** Null for addresses that are no plug-in's. */
  async answer({ url }: Pick<PageRequest, "url">): Promise<PageAnswer | null> {
    const { protocol, hostname, pathname } = new URL(url);
    if (protocol !== "https:" || !hostname.endsWith(PLUGIN_HOSTS)) return null;
    const pluginId = hostname.slice(0, -PLUGIN_HOSTS.length);
    const found = await this.find(pluginId, pathname).catch(() => null);
    return {
      status: found ? 200 : 404,
      headers: {
        "content-security-policy": contentPolicy(pluginId),
        "x-content-type-options": "nosniff",
        "cache-control": "no-store",
        "referrer-policy": "no-referrer",
        // A page in a sandbox has no origin, not even its own: without this it gets no fonts and no modules.
        "access-control-allow-origin": "null",
        "content-type": found?.type ?? "text/plain",
      },
      body: found?.body ?? Buffer.from("Not found"),
    };
  }

  private async find(pluginId: string, pathname: string): Promise<Resource | null> {
    const plugin = this.getPlugin(pluginId);
    if (!plugin || !isActivePlugin(plugin)) return null;
    const path = decodeURIComponent(pathname).replace(/^\/+/, "");
    if (path === SDK_PATH) return { type: SCRIPT, body: Buffer.from(this.sdk) };
    if (path === BACKGROUND_PATH) return backgroundPage(plugin);
    if (!safeEntryName(path)) return null;
    const file = join(plugin.path, path);
    if (!(await stat(file)).isFile()) return null;
    const type = TYPES[extname(path).toLowerCase()] ?? "application/octet-stream";
    return { type, body: await readFile(file) };
  }
}

/** Runs a plug-in's script out of sight. */
function backgroundPage({ id, manifest }: PluginRecord): Resource | null {
  if (!manifest.background) return null;
  // The browser tells what went wrong only in scripts that are loaded as `crossorigin`.
  const scripts = [SDK_PATH, manifest.background]
    .map((path) => `<script src="${escapeHtml(pluginFileAddress(id, path))}" crossorigin></script>`)
    .join("\n");
  const page = `<!doctype html>\n<meta charset="utf-8">\n<title>${id} background</title>\n<body>\n${scripts}\n`;
  return { type: HTML, body: Buffer.from(page) };
}

/** A plug-in's page runs its own scripts, shows its own pictures, and can reach nothing else. */
function contentPolicy(pluginId: string): string {
  const own = `'self' ${pluginOrigin(pluginId)}`;
  return [
    "default-src 'none'",
    `script-src ${own}`,
    `style-src ${own} 'unsafe-inline'`,
    `img-src ${own} data: blob:`,
    `font-src ${own} data:`,
    `media-src ${own}`,
    "connect-src 'none'",
    "form-action 'none'",
    "base-uri 'none'",
    "object-src 'none'",
  ].join("; ");
}
