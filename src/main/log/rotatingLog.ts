import {
  appendFileSync,
  chmodSync,
  existsSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
} from "node:fs";
import { join } from "node:path";
import { format } from "node:util";
import { failureNote } from "../../core/redact/failureNote";
import { type RedactionContext, redact } from "../../core/redact/redact";

type LogLevel = "info" | "warn" | "error";

const MESSAGE_MAX = 1000;
/** The current file included. */
const FILES_MAX = 3;
/** One character over the redactor's limit, so that the redactor drops the word that was cut in half. */
const READ_MAX = 2001;
const OWNER_ONLY = 0o600;

const toLoggable = (value: unknown) =>
  typeof value === "object" && value !== null ? failureNote(value) : value;

interface RotatingLogOptions {
  maxBytes?: number;
  /** The values that no entry may show, such as passwords and the user's addresses. */
  context?: () => RedactionContext;
  now?: () => Date;
}

/** The diagnostic log: one redacted line per entry, in a few files of limited size. Writing never throws. */
export class RotatingLog {
  private readonly file: string;
  private readonly maxBytes: number;
  private readonly now: () => Date;
  private context: () => RedactionContext;
  private size = -1;
  private writing = false;

  constructor(
    private readonly dir: string,
    options: RotatingLogOptions = {},
  ) {
    this.file = join(dir, "nuvelo-mail.log");
    this.maxBytes = options.maxBytes ?? 2 * 1024 * 1024;
    this.context = options.context ?? (() => ({}));
    this.now = options.now ?? (() => new Date());
  }

  setContext(context: () => RedactionContext): void {
    this.context = context;
  }

  info = (tag: string, message: unknown) => this.write("info", tag, message);
  warn = (tag: string, message: unknown) => this.write("warn", tag, message);

  write(level: LogLevel, tag: string, message: unknown): void {
    if (this.writing) return;
    this.writing = true;
    try {
      const cleanTag = tag.replace(/[^A-Za-z0-9_.-]/g, "").slice(0, 20) || "app";
      const head = `${this.now().toISOString()} ${level.toUpperCase()} [${cleanTag}] `;
      this.append(`${head}${this.redactLine(String(toLoggable(message)))}\n`);
    } catch {
      // A log that can't be written must not break the code that logs.
    } finally {
      this.writing = false;
    }
  }

  /** The newest lines, oldest first. */
  tail(count: number): string[] {
    const lines: string[] = [];
    for (let n = 0; n < FILES_MAX && lines.length < count; n++) {
      try {
        const found = readFileSync(this.nthFile(n), "utf8").split("\n").filter(Boolean);
        lines.unshift(...found.slice(-(count - lines.length)));
      } catch {}
    }
    return lines;
  }

  /**
   * Copies the console's warnings and errors into the log. Returns a function that stops this. Callers must pass a
   * failure as an error object, never as text, so that its message stays out of the log.
   */
  captureConsole(target: Console = console): () => void {
    const { warn, error } = target;
    const mirror =
      (level: LogLevel, original: typeof warn) =>
      (...args: unknown[]) => {
        original.apply(target, args);
        const tag = typeof args[0] === "string" ? /^\[([A-Za-z0-9_.-]{1,20})\]/.exec(args[0])?.[1] : null;
        this.write(level, tag ?? "console", format(...args.map(toLoggable)));
      };
    target.warn = mirror("warn", warn);
    target.error = mirror("error", error);
    return () => Object.assign(target, { warn, error });
  }

  private redactLine(message: string): string {
    const line = message.replace(/(?:\r\n|\r|\n)\s*/g, " ⏎ ").slice(0, READ_MAX);
    return redact(line, this.knownValues()).slice(0, MESSAGE_MAX);
  }

  private knownValues(): RedactionContext {
    try {
      return this.context();
    } catch {
      return {};
    }
  }

  private append(line: string): void {
    mkdirSync(this.dir, { recursive: true });
    if (this.size < 0) this.adoptFiles();
    const bytes = Buffer.byteLength(line);
    if (this.size > 0 && this.size + bytes > this.maxBytes) this.rotate();
    appendFileSync(this.file, line, { mode: OWNER_ONLY });
    this.size += bytes;
  }

  /** Earlier versions left the files readable for everybody. */
  private adoptFiles(): void {
    this.size = existsSync(this.file) ? statSync(this.file).size : 0;
    for (let n = 0; n < FILES_MAX; n++) {
      if (existsSync(this.nthFile(n))) chmodSync(this.nthFile(n), OWNER_ONLY);
    }
  }

  private rotate(): void {
    rmSync(this.nthFile(FILES_MAX - 1), { force: true });
    for (let n = FILES_MAX - 2; n >= 0; n--) {
      if (existsSync(this.nthFile(n))) renameSync(this.nthFile(n), this.nthFile(n + 1));
    }
    this.size = 0;
  }

  private nthFile(n: number): string {
    return n === 0 ? this.file : join(this.dir, `nuvelo-mail.${n}.log`);
  }
}
