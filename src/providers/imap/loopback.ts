import type { ConnectionOptions } from "node:tls";

/** A program on this computer, such as a bridge to a provider without IMAP. */
export function isLoopbackHost(host: string): boolean {
  const name = host.trim().toLowerCase().replace(/^\[/, "").replace(/\]$/, "");
  return name === "localhost" || name === "::1" || /^127(\.\d+){3}$/.test(name);
}

/**
 * Certificates must be trusted and match the host. Only on this computer, where plain text is
 * allowed anyway, may they be self-made, as those of bridge programs are.
 */
export function tlsOptions(host: string): ConnectionOptions {
  return { minVersion: "TLSv1.2", rejectUnauthorized: !isLoopbackHost(host) };
}
