import { connect as connectPlain, isIP, type Socket } from "node:net";
import { connect as connectTls } from "node:tls";
import { isLoopbackHost } from "../../core/domains";
import { sieveString } from "./sieveScript";

export interface SieveServer {
  host: string;
  port: number;
  /** `none` still upgrades where it can, and continues unencrypted only on this computer. */
  security: "tls" | "starttls" | "none";
  /** For each step. */
  timeoutMs: number;
}

interface SieveResponse {
  status: "OK" | "NO" | "BYE";
  code: string | null;
  text: string;
  /** The response lines before the status. */
  lines: string[];
}

export class SieveTimeout extends Error {
  constructor() {
    super("ManageSieve timed out");
  }
}

const STATUS = /^(OK|NO|BYE)\b/i;
const LITERAL = /\{(\d+)\+?\}$/;
/** No real list of scripts is longer; a server that sends more is hostile. */
const ANSWER_BYTES = 4 * 1024 * 1024;

/** One session with the service that stores a mailbox's filters (RFC 5804). */
export class ManageSieveClient {
  capabilities = new Map<string, string>();
  private socket: Socket | null = null;
  private received = Buffer.alloc(0);
  private isClosed = false;
  private isEncrypted = false;
  private heard = () => {};

  constructor(private readonly server: SieveServer) {}

  async connect(): Promise<SieveResponse> {
    const { host, port, security } = this.server;
    if (security === "tls") await this.secure();
    else await this.opened(connectPlain({ host, port }), "connect");
    return this.readGreeting();
  }

  async startTls(): Promise<void> {
    const { status } = await this.command("STARTTLS");
    if (status !== "OK") throw new Error("STARTTLS refused");
    await this.secure();
    await this.readGreeting();
  }

  private async secure(): Promise<void> {
    const { host, port } = this.server;
    const plain = this.socket;
    // Data received before the TLS upgrade could have been injected.
    this.received = Buffer.alloc(0);
    const name = isIP(host) ? {} : { servername: host };
    const options = { host, port, minVersion: "TLSv1.2", ...name, ...(plain && { socket: plain }) } as const;
    await this.opened(connectTls(options), "secureConnect");
    this.isEncrypted = true;
  }

  private async opened(socket: Socket, event: "connect" | "secureConnect"): Promise<void> {
    this.socket = socket;
    await new Promise<void>((resolve, reject) => {
      const late = setTimeout(() => reject(new SieveTimeout()), this.server.timeoutMs);
      const settle = (how: () => void) => () => {
        clearTimeout(late);
        how();
      };
      socket.once(event, settle(resolve));
      socket.once("error", (error) => settle(() => reject(error))());
      socket.once(
        "close",
        settle(() => reject(new Error("ManageSieve connection closed"))),
      );
    });
    socket.on("data", (data: Buffer) => {
      this.received = Buffer.concat([this.received, data]);
      this.heard();
    });
    const end = () => {
      this.isClosed = true;
      this.heard();
    };
    socket.on("error", end).on("close", end);
  }

  private async readGreeting(): Promise<SieveResponse> {
    const greeting = await this.read();
    this.capabilities = parseCapabilities(greeting.lines);
    return greeting;
  }

  authenticatePlain(user: string, password: string): Promise<SieveResponse> {
    if (!this.isEncrypted && !isLoopbackHost(this.server.host)) {
      throw new Error("refusing to send credentials without TLS");
    }
    const token = Buffer.from(`\0${user}\0${password}`).toString("base64");
    return this.command(`AUTHENTICATE "PLAIN" "${token}"`);
  }

  async listScripts(): Promise<{ name: string; active: boolean }[]> {
    const { status, text, lines } = await this.command("LISTSCRIPTS");
    if (status !== "OK") throw new Error(`LISTSCRIPTS: ${text}`);
    return lines.map(tokenize).map(([name = "", mark = ""]) => ({ name, active: /^active$/i.test(mark) }));
  }

  async getScript(name: string): Promise<string> {
    const { status, text, lines } = await this.command(`GETSCRIPT ${sieveString(name)}`);
    if (status !== "OK") throw new Error(`GETSCRIPT: ${text}`);
    return tokenize(lines[0] ?? "")[0] ?? "";
  }

  putScript(name: string, script: string): Promise<SieveResponse> {
    return this.command(`PUTSCRIPT ${sieveString(name)} {${Buffer.byteLength(script)}+}\r\n${script}`);
  }

  /** Without a name, no script is active. */
  setActive(name: string): Promise<SieveResponse> {
    return this.command(`SETACTIVE ${sieveString(name)}`);
  }

  deleteScript(name: string): Promise<SieveResponse> {
    return this.command(`DELETESCRIPT ${sieveString(name)}`);
  }

  command(line: string): Promise<SieveResponse> {
    this.socket?.write(`${line}\r\n`);
    return this.read();
  }

  /** The next answer, up to its status. */
  async read(): Promise<SieveResponse> {
    const deadline = Date.now() + this.server.timeoutMs;
    const lines: string[] = [];
    for (let at = 0; ; ) {
      const { line, next } = await this.readLine(at, deadline);
      at = next;
      const status = STATUS.exec(line)?.[1];
      if (!status) {
        lines.push(line);
        continue;
      }
      this.received = this.received.subarray(at);
      const tokens = tokenize(line.slice(status.length));
      const code = tokens[0]?.startsWith("(") ? tokens.shift()!.slice(1, -1) : null;
      return { status: status.toUpperCase() as SieveResponse["status"], code, text: tokens.join(" "), lines };
    }
  }

  /** Reads a line, and rewrites length-prefixed literals as quoted strings. */
  private async readLine(from: number, deadline: number): Promise<{ line: string; next: number }> {
    let line = "";
    for (let at = from; ; ) {
      let end = this.received.indexOf("\r\n", at);
      while (end < 0) {
        await this.more(deadline);
        end = this.received.indexOf("\r\n", at);
      }
      const piece = this.received.toString("utf8", at, end);
      const length = LITERAL.exec(piece)?.[1];
      if (length === undefined) return { line: line + piece, next: end + 2 };
      at = end + 2 + Number(length);
      while (this.received.length < at) await this.more(deadline);
      const text = this.received.toString("utf8", end + 2, at);
      line += `${piece.replace(LITERAL, "")}"${text.replace(/[\\"]/g, "\\$&")}"`;
    }
  }

  private async more(deadline: number): Promise<void> {
    if (this.isClosed) throw new Error("ManageSieve connection closed");
    if (this.received.length > ANSWER_BYTES) throw new Error("ManageSieve answer too long");
    const isHeard = await new Promise<boolean>((resolve) => {
      const late = setTimeout(() => resolve(false), deadline - Date.now());
      this.heard = () => {
        clearTimeout(late);
        resolve(true);
      };
    });
    if (!isHeard) throw new SieveTimeout();
  }

  /** Logs out if the connection is still open. */
  async logout(): Promise<void> {
    if (this.socket && !this.isClosed) await this.command("LOGOUT").catch(() => {});
    this.close();
  }

  close(): void {
    this.isClosed = true;
    this.socket?.destroy();
  }
}

export function parseCapabilities(lines: readonly string[]): Map<string, string> {
  const named = lines.map(tokenize).filter(([name]) => name);
  return new Map(named.map(([name = "", value = ""]) => [name.toUpperCase(), value]));
}

/** The words of a line: plain, in quotation marks or in brackets. */
export function tokenize(line: string): string[] {
  const words = line.match(/"(?:\\.|[^"\\])*"?|\([^)]*\)?|[^ ]+/g) ?? [];
  return words.map((word) =>
    word.startsWith('"') ? word.slice(1).replace(/"$/, "").replace(/\\(.)/g, "$1") : word,
  );
}
