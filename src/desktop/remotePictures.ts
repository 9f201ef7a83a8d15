import { isImageBomb } from "../common/imageBomb";
import type { PageRequest, PageResponse, RemoteFetch } from "./desktop";

const PICTURE_BYTES_MAX = 20 * 1024 * 1024;
const TIMEOUT_MS = 20_000;
/** The limit for all pictures being downloaded together: one mail can request thousands at once. */
const IN_FLIGHT_BYTES_MAX = 200 * 1024 * 1024;
let inFlightBytes = 0;

/**
 * Loads a picture from the web, for mail where the user allowed it. The sender's server learns when it was loaded and
 * from which IP address, but gets no cookies, no referrer and nothing about the program. `fetchRemote` refuses
 * addresses in the local network.
 */
export async function fetchPicture(
  { url, resourceType, method }: PageRequest,
  fetchRemote: RemoteFetch,
): Promise<PageResponse | null> {
  if (resourceType !== "Image" || method !== "GET") return null;
  const response = await fetchRemote(url, {
    headers: { accept: "image/*" },
    signal: AbortSignal.timeout(TIMEOUT_MS),
  });
  const type = response.headers.get("content-type") ?? "";
  if (!response.ok || !type.toLowerCase().startsWith("image/") || !response.body) {
    await response.body?.cancel();
    return null;
  }
  const parts: Uint8Array[] = [];
  let size = 0;
  try {
    for await (const part of response.body) {
      size += part.length;
      inFlightBytes += part.length;
      if (size > PICTURE_BYTES_MAX || inFlightBytes > IN_FLIGHT_BYTES_MAX) return null;
      parts.push(part);
    }
  } finally {
    inFlightBytes -= size;
  }
  const body = Buffer.concat(parts);
  if (isImageBomb(body, type)) return null;
  const headers = { "content-type": type, "cache-control": "private, max-age=3600" };
  return { status: 200, headers, body };
}
