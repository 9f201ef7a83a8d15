import { readFile, stat } from "node:fs/promises";
import { extname, join } from "node:path";
import { escapeHtml } from "../../../common/escapeHtml";
import { isImageBomb } from "../../../common/imageBomb";
import { pluginFileUrl, pluginIdFromUrl, pluginOrigin } from "../../../common/plugins/pluginUrls";
import { isActivePlugin, type PluginRecord } from "../../../common/records/plugins";
import type { PageRequest, PageResponse } from "../../../desktop/desktop";
import { safeEntryName } from "../package/zip";
import { FileBudget } from "./fileBudget";

const SDK_PATH = "__sdk/nuvelo-plugin-sdk.js";
const BACKGROUND_PATH = "__bg.html";

/** In bytes of the budget: a request costs time even when its file is small or missing. */
const REQUEST_COST_BYTES = 20 * 1024;
const ICON_BYTES_MAX = 1024 * 1024;

const HTML_TYPE = "text/html; charset=utf-8";
const SCRIPT_TYPE = "text/javascript; charset=utf-8";
const TYPES: Record<string, string> = {
  ".html": HTML_TYPE,
  ".htm": HTML_TYPE,
  ".js": SCRIPT_TYPE,
  ".mjs": SCRIPT_TYPE,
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
  body: Buffer;
}

/** The file hasn't been read yet: its size is checked first. */
interface FoundFile {
  size: number;
  load(): Promise<Resource>;
}

/**
 * Serves the files of plug-ins to their frames in the window. Each plug-in has its own origin; a response
 * never reveals why a file is unavailable.
 */
export class PluginPages {
  /** Counts against the plug-in whose frame makes the request, so that none can use up another's budget. */
  private readonly frameBudget: FileBudget;
  /** Counts the window's own requests. A mail can name these addresses too, so no plug-in is blamed. */
  private readonly iconBudget = new FileBudget();

  constructor(
    private readonly getPlugin: (id: string) => PluginRecord | null,
    private readonly sdkScript: string,
    onFlood: (pluginId: string) => void,
  ) {
    this.frameBudget = new FileBudget(onFlood);
  }

  /** Null for requests that neither come from a plug-in nor ask for a file of one. */
  async answer({ url, frame }: Pick<PageRequest, "url" | "frame">): Promise<PageResponse | null> {
    const framePluginId = frame ? pluginIdFromUrl(frame) : null;
    const pluginId = framePluginId ?? pluginIdFromUrl(url);
    if (pluginId === null) return null;
    const loading = framePluginId ? this.loadForFrame(pluginId, url) : this.loadIcon(pluginId, url);
    const found = await loading.catch(() => null);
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

  /** Resets a plug-in's budget. */
  resetBudget(pluginId: string): void {
    this.frameBudget.reset(pluginId);
  }

  private async loadForFrame(pluginId: string, url: string): Promise<Resource | null> {
    const file = await this.find(pluginId, url).catch(() => null);
    return this.frameBudget.tryUse(pluginId, costOf(url, file)) && file ? file.load() : null;
  }

  /** The window draws an icon in its own process, so it gets the same checks as a picture in a mail. */
  private async loadIcon(pluginId: string, url: string): Promise<Resource | null> {
    const file = await this.find(pluginId, url);
    if (!file || file.size > ICON_BYTES_MAX || !this.iconBudget.tryUse(pluginId, costOf(url, file)))
      return null;
    const icon = await file.load();
    return isImageBomb(icon.body, icon.type) ? null : icon;
  }

  private async find(pluginId: string, url: string): Promise<FoundFile | null> {
    const plugin = this.getPlugin(pluginId);
    if (!plugin || !isActivePlugin(plugin) || pluginIdFromUrl(url) !== pluginId) return null;
    const path = decodeURIComponent(new URL(url).pathname).replace(/^\/+/, "");
    if (path === SDK_PATH) return generatedFile(SCRIPT_TYPE, this.sdkScript);
    if (path === BACKGROUND_PATH) return backgroundPage(plugin);
    if (!safeEntryName(path)) return null;
    const file = join(plugin.path, path);
    const info = await stat(file);
    if (!info.isFile()) return null;
    const type = TYPES[extname(path).toLowerCase()] ?? "application/octet-stream";
    return { size: info.size, load: async () => ({ type, body: await readFile(file) }) };
  }
}

const costOf = (url: string, file: FoundFile | null): number =>
  REQUEST_COST_BYTES + url.length + (file?.size ?? 0);

const generatedFile = (type: string, text: string): FoundFile => ({
  size: text.length,
  load: async () => ({ type, body: Buffer.from(text) }),
});

/** The hidden page that runs a plug-in's background script. */
function backgroundPage({ id, manifest }: PluginRecord): FoundFile | null {
  if (!manifest.background) return null;
  // The browser gives error details only for scripts that are loaded as `crossorigin`.
  const scripts = [SDK_PATH, manifest.background]
    .map((path) => `<script src="${escapeHtml(pluginFileUrl(id, path))}" crossorigin></script>`)
    .join("\n");
  const page = `<!doctype html>\n<meta charset="utf-8">\n<title>${id} background</title>\n<body>\n${scripts}\n`;
  return generatedFile(HTML_TYPE, page);
}

/** A plug-in's page runs its own scripts, shows its own pictures, and can reach nothing else. */
function contentPolicy(pluginId: string): string {
  const ownSources = `'self' ${pluginOrigin(pluginId)}`;
  return [
    "default-src 'none'",
    `script-src ${ownSources}`,
    `style-src ${ownSources} 'unsafe-inline'`,
    `img-src ${ownSources} data: blob:`,
    `font-src ${ownSources} data:`,
    `media-src ${ownSources}`,
    "connect-src 'none'",
    "form-action 'none'",
    "base-uri 'none'",
    "object-src 'none'",
  ].join("; ");
}
