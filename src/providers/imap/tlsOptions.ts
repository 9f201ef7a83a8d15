import type { ConnectionOptions } from "node:tls";
import { isLoopbackHost } from "../../core/domains";

/**
 * Certificates must be trusted and match the host. Only on this computer, where plain text is
 * allowed anyway, may they be self-made, as those of bridge programs are.
 */
export function tlsOptions(host: string): ConnectionOptions {
  return { minVersion: "TLSv1.2", rejectUnauthorized: !isLoopbackHost(host) };
}
