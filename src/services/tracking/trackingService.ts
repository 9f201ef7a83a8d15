import { HOSTS, isFormerHost, withoutTrailingSlashes } from "../../common/hosts";
import type { TokenTime, TrackingEvent } from "../../common/records/tracking";
import { readJson } from "../../core/readAnswer";

const ANSWER_MS = 30_000;

export interface PublishedVersions {
  version: string;
  beta?: string;
}

interface WireEvent {
  id: string;
  token: string;
  kind: TrackingEvent["kind"];
  at: string;
  approx_location?: string | null;
  device_class?: string | null;
  is_scanner?: boolean | null;
  seconds_since_delivery?: number | null;
  user_agent?: string | null;
  link_url?: string | null;
}

/** Where requests go for an address as it stands in the settings. */
export function requestBase(serviceUrl: string): string {
  return withoutTrailingSlashes(isFormerHost("tracking", serviceUrl) ? HOSTS.tracking : serviceUrl);
}

async function post(serviceUrl: string, path: string, body: unknown, apiKey?: string): Promise<Response> {
  const response = await fetch(requestBase(serviceUrl) + path, {
    method: "POST",
    headers: { "content-type": "application/json", ...(apiKey && { authorization: `Bearer ${apiKey}` }) },
    body: JSON.stringify(body),
    signal: AbortSignal.timeout(ANSWER_MS),
  });
  if (!response.ok) throw new Error(`tracking service ${response.status}`);
  return response;
}

/** Introduces this installation; the answer is its key. */
export async function registerInstall(serviceUrl: string, installId: string): Promise<string> {
  const response = await post(serviceUrl, "/v1/installs", { installId });
  const { apiKey } = (await readJson(response)) as { apiKey?: unknown };
  if (typeof apiKey !== "string" || apiKey === "") throw new Error("tracking service sent no key");
  return apiKey;
}

/** The service that counts how often marks were loaded, as one installation sees it. */
export class TrackingService {
  constructor(
    readonly serviceUrl: string,
    readonly apiKey: string,
  ) {}

  async registerTokens(tokens: readonly TokenTime[]): Promise<void> {
    const body = { tokens: tokens.map(({ token, sentAt }) => ({ token, sentAt })) };
    await post(this.serviceUrl, "/v1/tokens", body, this.apiKey);
  }

  async eventsSince(
    cursor: string | null,
    tokens: readonly string[],
    onVersions: (versions: PublishedVersions) => void,
  ): Promise<{ events: TrackingEvent[]; cursor: string | null }> {
    const query = cursor ? `?since=${encodeURIComponent(cursor)}` : "";
    const response = await post(this.serviceUrl, `/v1/events${query}`, { tokens }, this.apiKey);
    const versions = publishedVersions(response.headers);
    if (versions) onVersions(versions);
    const answer = (await readJson(response)) as { events?: WireEvent[]; cursor?: unknown };
    if (!Array.isArray(answer.events)) throw new Error("tracking service sent no events");
    return {
      events: answer.events.map(fromWire),
      cursor: typeof answer.cursor === "string" && answer.cursor !== "" ? answer.cursor : null,
    };
  }
}

function publishedVersions(headers: Headers): PublishedVersions | null {
  const header = (name: string) =>
    (headers.get(`x-nuvelo-${name}`) ?? headers.get(`x-zm47-${name}`))?.trim() || undefined;
  const version = header("latest-version");
  const beta = header("beta-version");
  return version ? { version, ...(beta && { beta }) } : null;
}

const fromWire = (event: WireEvent): TrackingEvent => ({
  id: event.id,
  recipientToken: event.token,
  kind: event.kind,
  at: event.at,
  approxLocation: event.approx_location ?? null,
  deviceClass: event.device_class ?? "unknown",
  isScanner: event.is_scanner === true,
  secondsSinceDelivery: event.seconds_since_delivery ?? null,
  userAgent: event.user_agent ?? null,
  linkUrl: event.link_url ?? null,
});
