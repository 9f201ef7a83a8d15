import { randomBytes } from "node:crypto";
import { arch, release } from "node:os";
import { promisify } from "node:util";
import { gzip } from "node:zlib";
import { BRAND } from "../../common/brand";
import { redactCrashText } from "../../core/redact/redactCrashText";
import { NAME_MAX, stackFrames } from "./stackFrames";

const TEXT_MAX = 1000;
/** Text is redacted before it is truncated, so that no partial address survives the cut. */
const READ_MAX = 2000;
const TYPE_MAX = 100;

/** The destination of events, parsed from the address that the service provides. */
interface Destination {
  dsn: string;
  publicKey: string;
  /** With scheme and port. */
  host: string;
  projectId: string;
}

export type TelemetryLevel = "fatal" | "error" | "info";

/** An error with its type, or a message with counters. */
export interface TelemetryEvent {
  level: TelemetryLevel;
  text: string;
  type?: string;
  stack?: string;
  tags?: Record<string, string>;
  usage?: Record<string, number>;
}

export function readDestination(dsn: string | null): Destination | null {
  if (!dsn || !URL.canParse(dsn)) return null;
  const { protocol, username, host, pathname } = new URL(dsn);
  const projectId = pathname.replace(/^\/+|\/+$/g, "");
  if (!/^https?:$/.test(protocol) || !username || !projectId) return null;
  return { dsn, publicKey: decodeURIComponent(username), host: `${protocol}//${host}`, projectId };
}

const redactAndCut = (text: string, length: number) =>
  redactCrashText(text.slice(0, READ_MAX)).slice(0, length);

/** Speaks the Sentry protocol. Its events name neither the user nor this installation. */
export class CrashService {
  /** Generated at every start. */
  private readonly runId = randomBytes(8).toString("hex");

  constructor(
    private readonly destination: Destination,
    private readonly version: string,
    private readonly development: boolean,
  ) {}

  /** Resolves whether or not the event arrived. */
  async post(crashEvent: TelemetryEvent, timeoutMs: number): Promise<void> {
    const headers = { "content-type": "application/x-sentry-envelope" };
    const url = `${this.endpoint("envelope")}&sentry_version=7`;
    await send(url, headers, this.buildEnvelope(crashEvent), timeoutMs);
  }

  async postDump(dump: Uint8Array<ArrayBuffer>, timeoutMs: number): Promise<void> {
    const form = new FormData();
    form.set("prod", BRAND);
    form.set("sentry[release]", this.release);
    form.set("sentry[environment]", this.environment);
    form.set("upload_file_minidump", new Blob([dump]), "crash.dmp");
    const encoded = new Response(form);
    const headers = { "content-type": encoded.headers.get("content-type")!, "content-encoding": "gzip" };
    await send(this.endpoint("minidump"), headers, await compress(await encoded.arrayBuffer()), timeoutMs);
  }

  private endpoint(name: "envelope" | "minidump"): string {
    const { host, projectId, publicKey } = this.destination;
    return `${host}/api/${projectId}/${name}/?sentry_key=${encodeURIComponent(publicKey)}`;
  }

  private get release(): string {
    return `nuvelo-mail@${this.version}`;
  }

  private get environment(): string {
    return this.development ? "development" : "production";
  }

  private buildEnvelope(crashEvent: TelemetryEvent): string {
    const event = this.buildEvent(crashEvent);
    const text = JSON.stringify(event);
    const head = { event_id: event.event_id, dsn: this.destination.dsn, sent_at: new Date().toISOString() };
    const item = { type: "event", length: Buffer.byteLength(text), content_type: "application/json" };
    return `${JSON.stringify(head)}\n${JSON.stringify(item)}\n${text}\n`;
  }

  private buildEvent({ level, text, type, stack = "", tags = {}, usage }: TelemetryEvent) {
    const message = redactAndCut(text, TEXT_MAX);
    const frames = stackFrames(stack);
    return {
      event_id: randomBytes(16).toString("hex"),
      timestamp: Date.now() / 1000,
      platform: "node",
      level,
      release: this.release,
      environment: this.environment,
      tags: Object.fromEntries(
        Object.entries(tags).map(([name, value]) => [name, redactAndCut(value, NAME_MAX)]),
      ),
      contexts: {
        os: { name: process.platform === "win32" ? "Windows" : process.platform, version: release() },
        device: { arch: arch() },
        ...(usage && { usage: withValidNames(usage) }),
      },
      user: { id: this.runId },
      ...(type === undefined
        ? { message: { formatted: message } }
        : {
            exception: {
              values: [
                {
                  type: redactAndCut(type, TYPE_MAX) || "Error",
                  value: message,
                  ...(frames.length > 0 && { stacktrace: { frames } }),
                },
              ],
            },
          }),
    };
  }
}

const compress = promisify(gzip);

async function send(
  url: string,
  headers: Record<string, string>,
  body: RequestInit["body"],
  timeoutMs: number,
) {
  const signal = AbortSignal.timeout(timeoutMs);
  const response = await fetch(url, { method: "POST", headers, body, credentials: "omit", signal }).catch(
    () => null,
  );
  await response?.body?.cancel().catch(() => {});
}

const withValidNames = (usage: Record<string, number>) =>
  Object.fromEntries(Object.entries(usage).filter(([name]) => /^[\w.-]{1,64}$/.test(name)));
