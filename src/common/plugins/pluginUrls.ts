/**
 * Each plug-in's pages have their own https origin, which only the core serves. The top-level domain is
 * reserved, so no real server can have it.
 */
const PLUGIN_HOST_SUFFIX = ".plugin.invalid";

export const pluginOrigin = (pluginId: string): string => `https://${pluginId}${PLUGIN_HOST_SUFFIX}`;

/** The address of a file of a plug-in, such as an icon or the page of a frame. */
export function pluginFileUrl(pluginId: string, path: string): string {
  // Half of a surrogate pair would make the encoder throw while a screen is drawn.
  const wellFormed = path.replace(/\p{Surrogate}/gu, "\ufffd");
  const segments = wellFormed.replace(/^\/+/, "").split("/");
  return `${pluginOrigin(pluginId)}/${segments.map(encodeURIComponent).join("/")}`;
}

/** The plug-in that has a file at this address; null for any other address. */
export function pluginIdFromUrl(address: string): string | null {
  const host = /^https:\/\/([^/]+)\//.exec(address)?.[1]?.toLowerCase();
  return host?.endsWith(PLUGIN_HOST_SUFFIX) ? host.slice(0, -PLUGIN_HOST_SUFFIX.length) : null;
}
