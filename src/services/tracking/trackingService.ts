import { z } from "zod";
import { HOSTS, isLegacyUrl, withoutTrailingSlashes } from "../../common/hosts";
import type { SentToken, TrackingEvent } from "../../common/records/tracking";
import { readJson } from "../../core/readResponse";

const RESPONSE_TIMEOUT_MS = 30_000;

export interface AppVersions {
  version: string;
  beta?: string;
}

const textOrNull = z.string().nullable().catch(null);

/** The service's data is untrusted: one malformed event must not block those that follow. */
const WIRE_EVENT = z
  .object({
    id: z.string(),
    token: z.string(),
    kind: z.enum(["pixel", "click", "mdn"]),
    at: z.string().refine((at) => !Number.isNaN(Date.parse(at))),
    approx_location: textOrNull,
    device_class: z.string().catch("unknown"),
    is_scanner: z.boolean().catch(false),
    seconds_since_delivery: z.number().nullable().catch(null),
    user_agent: textOrNull,
    link_url: textOrNull,
  })
  .transform(
    (event): TrackingEvent => ({
      id: event.id,
      recipientToken: event.token,
      kind: event.kind,
      at: event.at,
      approxLocation: event.approx_location,
      deviceClass: event.device_class,
      isScanner: event.is_scanner,
      secondsSinceDelivery: event.seconds_since_delivery,
      userAgent: event.user_agent,
      linkUrl: event.link_url,
    }),
  );

/** The base URL for requests, from the address in the settings. */
export function trackingBaseUrl(serviceUrl: string): string {
  return withoutTrailingSlashes(isLegacyUrl("tracking", serviceUrl) ? HOSTS.tracking : serviceUrl);
}

async function post(serviceUrl: string, path: string, body: unknown, apiKey?: string): Promise<Response> {
  const response = await fetch(trackingBaseUrl(serviceUrl) + path, {
    method: "POST",
    headers: { "content-type": "application/json", ...(apiKey && { authorization: `Bearer ${apiKey}` }) },
    body: JSON.stringify(body),
    signal: AbortSignal.timeout(RESPONSE_TIMEOUT_MS),
  });
  if (!response.ok) throw new Error(`tracking service ${response.status}`);
  return response;
}

/** Registers this installation and returns its key. */
export async function registerInstall(serviceUrl: string, installId: string): Promise<string> {
  const response = await post(serviceUrl, "/v1/installs", { installId });
  const { apiKey } = (await readJson(response)) as { apiKey?: unknown };
  if (typeof apiKey !== "string" || apiKey === "") throw new Error("tracking service sent no key");
  return apiKey;
}

/** This installation's client for the tracking service, which records when sent mail is opened or clicked. */
export class TrackingService {
  constructor(
    readonly serviceUrl: string,
    readonly apiKey: string,
  ) {}

  async registerTokens(tokens: readonly SentToken[]): Promise<void> {
    const body = { tokens: tokens.map(({ token, sentAt }) => ({ token, sentAt })) };
    await post(this.serviceUrl, "/v1/tokens", body, this.apiKey);
  }

  async fetchEventsSince(
    cursor: string | null,
    tokens: readonly string[],
    onAppVersions: (versions: AppVersions) => void,
  ): Promise<{ events: TrackingEvent[]; cursor: string | null }> {
    const query = cursor ? `?since=${encodeURIComponent(cursor)}` : "";
    const response = await post(this.serviceUrl, `/v1/events${query}`, { tokens }, this.apiKey);
    const versions = publishedVersions(response.headers);
    if (versions) onAppVersions(versions);
    const body = (await readJson(response)) as { events?: unknown; cursor?: unknown };
    if (!Array.isArray(body.events)) throw new Error("tracking service sent no events");
    return {
      events: body.events.flatMap((event) => WIRE_EVENT.safeParse(event).data ?? []),
      cursor: typeof body.cursor === "string" && body.cursor !== "" ? body.cursor : null,
    };
  }
}

function publishedVersions(headers: Headers): AppVersions | null {
  const header = (name: string) =>
    (headers.get(`x-nuvelo-${name}`) ?? headers.get(`x-zm47-${name}`))?.trim() || undefined;
  const version = header("latest-version");
  const beta = header("beta-version");
  return version ? { version, ...(beta && { beta }) } : null;
}
