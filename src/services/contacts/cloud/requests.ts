/*
 * Holds the HTTP calls that the provider clients share, and the helpers that read untyped JSON
 * without throwing. A value of the wrong kind becomes an empty one, so callers can chain lookups
 * without checks. JSON requests hand the status back for the caller to judge, whereas photo
 * requests reduce every failure to null.
 */
import { PHOTO_BYTES_MAX } from "../../../core/contacts/photo";
import { dataUrl } from "../../../core/files/dataUrl";
import { readBytes, readJson } from "../../../core/readResponse";

const RESPONSE_TIMEOUT_MS = 30_000;
const PHOTO_TYPES = ["image/png", "image/jpeg", "image/gif", "image/webp"];

export type Json = Record<string, unknown>;

/** The options of a provider's client. `fetch` is for tests. */
export interface CloudOptions {
  getToken(): Promise<string>;
  signal?: AbortSignal;
  fetch?: typeof fetch;
}

type Requester = Pick<CloudOptions, "fetch" | "signal">;

// Only values of the expected kind count.
export const asText = (value: unknown): string => (typeof value === "string" ? value : "");
/**
 * Arrays are objects to typeof, so they are excluded by name.
 */
export const asObject = (value: unknown): Json =>
  typeof value === "object" && value !== null && !Array.isArray(value) ? (value as Json) : {};
export const asObjects = (value: unknown): Json[] =>
  Array.isArray(value) ? value.filter((item) => typeof item === "object" && item !== null) : [];
export const asTexts = (values: unknown): string[] => (Array.isArray(values) ? values.map(asText) : []);

/**
 * Made anew for each request, so the 30 seconds apply to one request and not to a whole run. The
 * caller's signal, if there is one, can end it sooner.
 */
const requestSignal = ({ signal }: Requester) =>
  AbortSignal.any([AbortSignal.timeout(RESPONSE_TIMEOUT_MS), ...(signal ? [signal] : [])]);

export async function getJson(
  requester: Requester,
  url: string,
  token: string,
  extraHeaders: Record<string, string> = {},
): Promise<{ status: number; body: Json }> {
  const { fetch: fetchUrl = fetch } = requester;
  const response = await fetchUrl(url, {
    headers: { authorization: `Bearer ${token}`, accept: "application/json", ...extraHeaders },
    signal: requestSignal(requester),
  });
  // An error status isn't thrown, because the clients need it together with the body to tell an
  // expired sync token from a refusal.
  return { status: response.status, body: asObject(await readJson(response)) };
}

/** A small picture as a data URL; null for anything else, whatever the reason. */
export async function fetchPhoto(requester: Requester, url: string, token?: string): Promise<string | null> {
  const { fetch: fetchUrl = fetch } = requester;
  try {
    const response = await fetchUrl(url, {
      ...(token && { headers: { authorization: `Bearer ${token}` } }),
      signal: requestSignal(requester),
    });
    // Parameters and case are removed before the comparison: "image/JPEG; q=1" becomes
    // "image/jpeg".
    const type = (response.headers.get("content-type") ?? "").split(";")[0]!.trim().toLowerCase();
    if (response.status !== 200 || !PHOTO_TYPES.includes(type)) return null;
    const bytes = await readBytes(response, PHOTO_BYTES_MAX);
    return bytes.length > 0 ? dataUrl(type, bytes) : null;
  } catch {
    // Timeouts and cancellation end here too, as do errors while the body is read.
    return null;
  }
}
