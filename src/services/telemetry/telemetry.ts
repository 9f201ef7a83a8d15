import type { AppSettings, TelemetrySettings } from "../../common/records/settings";
import { technicalWords } from "../../core/redact/technicalWords";
import type { EngineService } from "../../engine/context";
import { CrashService, type Level, readDestination } from "./crashService";

const ERROR_LIMIT_MS = 5000;
const USAGE_LIMIT_MS = 2000;
const ERRORS_A_RUN = 50;

export interface TelemetryOptions {
  /** The address that the crash service gives out; without one nothing is ever sent. */
  dsn: string | null;
  version: string;
  development: boolean;
}

/** Tells the maker of crashes, and of how often features are used, as far as the user allows it. */
export class Telemetry implements EngineService {
  private readonly service: CrashService | null;
  private readonly counters = new Map<string, number>();
  private errors = 0;

  constructor(
    { dsn, version, development }: TelemetryOptions,
    private settings: TelemetrySettings,
  ) {
    const destination = readDestination(dsn);
    this.service = destination && new CrashService(destination, version, development);
  }

  get isConfigured(): boolean {
    return this.service !== null;
  }

  /** Errors that nothing else has caught, for as long as the program runs. */
  watchProcess(): void {
    process.on("uncaughtException", (error) => this.captureError(error, "fatal"));
    process.on("unhandledRejection", (error) => this.captureError(error, "error"));
  }

  settingsChanged({ telemetry }: AppSettings): void {
    this.settings = telemetry;
  }

  captureError(error: unknown, level: Level): void {
    const { name, message, stack } = error instanceof Error ? error : new Error(String(error));
    this.report({ type: name || "Error", text: technicalWords(message), stack, level, process: "main" });
  }

  /** An error that nothing in the window has caught. */
  windowError({ message, stack }: { message?: string; stack?: string }): void {
    const text = technicalWords(String(message ?? ""));
    this.report({
      type: "RendererError",
      text,
      stack: String(stack ?? ""),
      level: "error",
      process: "renderer",
    });
  }

  /** Counts one use of a feature; the count leaves at the end of the run, if at all. */
  track(feature: string): void {
    this.counters.set(feature, (this.counters.get(feature) ?? 0) + 1);
  }

  /** The end of the program doesn't wait for this. */
  stop(): void {
    if (!this.service || !this.settings.usage || this.counters.size === 0) return;
    const usage = Object.fromEntries(this.counters);
    this.counters.clear();
    void this.service.post({ level: "info", text: "usage.session", usage }, USAGE_LIMIT_MS);
  }

  private report(error: {
    type: string;
    text: string;
    stack: string | undefined;
    level: Level;
    process: string;
  }): void {
    const { process, stack = "", ...happening } = error;
    if (!this.service || !this.settings.crashReports || ++this.errors > ERRORS_A_RUN) return;
    void this.service.post({ ...happening, stack, tags: { process } }, ERROR_LIMIT_MS);
  }
}
