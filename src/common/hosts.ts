/** The URLs of the maker's services, by role. */
export const HOSTS = {
  /** The product's website. */
  mail: "https://nuvelomail.example",
  tracking: "https://track.nuvelomail.example",
  updates: "https://track.nuvelomail.example/updates/",
  ai: "https://ai.nuvelomail.example",
} as const;
/** The maker's website. */
export const MAKER_SITE = "https://kestrovandu.example";

type HostRole = keyof typeof HOSTS;

/** The URLs of the legacy product's services: settings and old mail may still refer to them. */
export const LEGACY_HOSTS: Readonly<Record<HostRole, readonly string[]>> = {
  mail: ["https://zm47mail.example"],
  tracking: ["https://track.zm47mail.example"],
  updates: ["https://track.zm47mail.example/updates/"],
  ai: ["https://ai.zm47mail.example"],
};

export const withoutTrailingSlashes = (url: string) => url.trim().replace(/\/+$/, "");

export function isLegacyUrl(role: HostRole, url: string): boolean {
  const normalize = (text: string) => withoutTrailingSlashes(text).toLowerCase();
  const wanted = normalize(url);
  return wanted !== "" && LEGACY_HOSTS[role].some((legacy) => normalize(legacy) === wanted);
}

/** Every base URL that our own read-tracking marks may use in a mail. */
export function trackingBases(configured: string): string[] {
  const bases = [configured, HOSTS.tracking, ...LEGACY_HOSTS.tracking].map(withoutTrailingSlashes);
  return [...new Set(bases)].filter((base) => base !== "");
}
