import type { ConnectionOptions } from "node:tls";
import { isLoopbackHost } from "../../core/domains";

/**
 * Certificates must be trusted and match the host. Self-signed ones, which bridge programs use, are accepted
 * only on this computer, where plain text is allowed anyway.
 */
export function tlsOptions(host: string): ConnectionOptions {
  return { minVersion: "TLSv1.2", rejectUnauthorized: !isLoopbackHost(host) };
}
