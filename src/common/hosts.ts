/** The URLs of the maker's services, by role. */
export const HOSTS = {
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

export const withoutTrailingSlashes = (address: string) => address.trim().replace(/\/+$/, "");

export function isLegacyUrl(role: HostRole, address: string): boolean {
  const form = (text: string) => withoutTrailingSlashes(text).toLowerCase();
  const wanted = form(address);
  return wanted !== "" && LEGACY_HOSTS[role].some((legacy) => form(legacy) === wanted);
}

/** Every base URL that our own read-tracking marks may use in a mail. */
export function trackingBases(configured: string): string[] {
  const bases = [configured, HOSTS.tracking, ...LEGACY_HOSTS.tracking].map(withoutTrailingSlashes);
  return [...new Set(bases)].filter((base) => base !== "");
}
