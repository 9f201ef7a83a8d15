import type { AppSettings, TelemetrySettings } from "../../common/records/settings";
import { technicalWords } from "../../core/redact/technicalWords";
import type { PageLoss } from "../../desktop/desktop";
import type { EngineService } from "../../engine/context";
import { takeCrashDumps } from "./crashDumps";
import { CrashService, readDestination, type TelemetryEvent, type TelemetryLevel } from "./crashService";

const ERROR_TIMEOUT_MS = 5000;
const USAGE_TIMEOUT_MS = 2000;
const DUMP_TIMEOUT_MS = 60_000;
const ERRORS_MAX = 50;

export interface TelemetryOptions {
  /** The address that the crash service provides; without one nothing is ever sent. */
  dsn: string | null;
  version: string;
  development: boolean;
  /** The folder in which the browser leaves a dump when one of its processes crashes. */
  crashDumps: string;
}

/** Reports crashes and feature usage to the maker, as far as the user allows it. */
export class Telemetry implements EngineService {
  private readonly service: CrashService | null;
  private readonly counters = new Map<string, number>();
  private readonly dumpFolder: string;
  private errorCount = 0;

  constructor(
    { dsn, version, development, crashDumps }: TelemetryOptions,
    private settings: TelemetrySettings,
  ) {
    this.dumpFolder = crashDumps;
    const destination = readDestination(dsn);
    this.service = destination && new CrashService(destination, version, development);
  }

  get isConfigured(): boolean {
    return this.service !== null;
  }

  /** Reports uncaught errors for as long as the program runs. */
  watchProcess(): void {
    process.on("uncaughtException", (error) => this.captureError(error, "fatal"));
    process.on("unhandledRejection", (error) => this.captureError(error, "error"));
  }

  start(): void {
    this.handleDumps();
  }

  tick(): void {
    this.handleDumps();
  }

  onPageLost({ cause }: PageLoss): void {
    this.report("renderer", { type: "PageLost", text: cause, level: "fatal" });
    this.handleDumps();
  }

  onSettingsChanged({ telemetry }: AppSettings): void {
    // A dump written while reports were off must not be sent later.
    if (telemetry.crashReports && !this.settings.crashReports) this.handleDumps();
    this.settings = telemetry;
  }

  captureError(error: unknown, level: TelemetryLevel): void {
    const { name, message, stack = "" } = error instanceof Error ? error : new Error(String(error));
    this.report("main", { type: name || "Error", text: technicalWords(message), stack, level });
  }

  /** Reports an uncaught error from the window. */
  reportWindowError({ message, stack }: { message?: string; stack?: string }): void {
    const text = technicalWords(String(message ?? ""));
    this.report("renderer", { type: "RendererError", text, stack: String(stack ?? ""), level: "error" });
  }

  /** Counts one use of a feature; the count is sent when the program quits, if at all. */
  track(feature: string): void {
    this.counters.set(feature, (this.counters.get(feature) ?? 0) + 1);
  }

  /** Quitting doesn't wait for this. */
  stop(): void {
    // A dump that may be sent waits for the next start, since its upload would be cut off now.
    if (!this.service || !this.settings.crashReports) this.handleDumps();
    if (!this.service || !this.settings.usage || this.counters.size === 0) return;
    const usage = Object.fromEntries(this.counters);
    this.counters.clear();
    void this.service.post({ level: "info", text: "usage.session", usage }, USAGE_TIMEOUT_MS);
  }

  /** Uploads the new crash dumps if the user allows it, and deletes them either way. */
  private handleDumps(): void {
    try {
      const dumps = takeCrashDumps(this.dumpFolder);
      if (this.settings.crashReports)
        for (const dump of dumps) void this.service?.postDump(dump, DUMP_TIMEOUT_MS);
    } catch (error) {
      console.error("[telemetry] crashReporter failed", error);
    }
  }

  private report(process: "main" | "renderer", event: TelemetryEvent): void {
    if (!this.service || !this.settings.crashReports || ++this.errorCount > ERRORS_MAX) return;
    void this.service.post({ ...event, tags: { process } }, ERROR_TIMEOUT_MS);
  }
}
