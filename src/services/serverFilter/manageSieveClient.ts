import { once } from "node:events";
import { connect as connectPlain, isIP, type Socket } from "node:net";
import { connect as connectTls } from "node:tls";
import { isLoopbackHost } from "../../core/domains";
import { sieveString } from "./sieveScript";
import { SieveTimeout, SocketReader } from "./socketReader";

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
  /** The server's reason for refusing, with the response code. */
  text: string;
  /** The response lines before the status. */
  lines: string[];
}

const STATUS = /^(OK|NO|BYE)\b/i;
const LITERAL = /\{(\d+)\+?\}$/;

/** One session with the service that stores a mailbox's filters (RFC 5804). */
export class ManageSieveClient {
  capabilities = new Map<string, string>();
  private socket: Socket | null = null;
  private reader: SocketReader | null = null;
  private isEncrypted = false;

  constructor(private readonly server: SieveServer) {}

  async connect(): Promise<SieveResponse> {
    const { host, port, security } = this.server;
    if (security === "tls") await this.openTlsSocket();
    else await this.attachSocket(connectPlain({ host, port }), "connect");
    return this.readGreeting();
  }

  async startTls(): Promise<void> {
    const { status } = await this.command("STARTTLS");
    if (status !== "OK") throw new Error("STARTTLS refused");
    await this.openTlsSocket();
    await this.readGreeting();
  }

  private async openTlsSocket(): Promise<void> {
    const { host, port } = this.server;
    const plain = this.socket;
    const name = isIP(host) ? {} : { servername: host };
    const options = { host, port, minVersion: "TLSv1.2", ...name, ...(plain && { socket: plain }) } as const;
    await this.attachSocket(connectTls(options), "secureConnect");
    this.isEncrypted = true;
  }

  private async attachSocket(socket: Socket, event: "connect" | "secureConnect"): Promise<void> {
    this.socket = socket;
    const signal = AbortSignal.timeout(this.server.timeoutMs);
    await once(socket, event, { signal }).catch((error) => {
      throw signal.aborted ? new SieveTimeout() : error;
    });
    // A new reader also drops data received before a TLS upgrade, which could have been injected.
    this.reader = new SocketReader(socket, this.server.timeoutMs);
  }

  private async readGreeting(): Promise<SieveResponse> {
    const greeting = await this.readResponse();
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

  /** Sends a command and returns the server's response. */
  command(line: string): Promise<SieveResponse> {
    this.socket?.write(`${line}\r\n`);
    return this.readResponse();
  }

  private async readResponse(): Promise<SieveResponse> {
    this.reader?.beginResponse();
    const lines: string[] = [];
    for (;;) {
      const line = await this.readLine();
      const status = STATUS.exec(line)?.[1];
      if (status) {
        const text = line.slice(status.length).trim();
        return { status: status.toUpperCase() as SieveResponse["status"], text, lines };
      }
      lines.push(line);
    }
  }

  /** A line with its length-prefixed literals as quoted strings. */
  private async readLine(): Promise<string> {
    if (!this.reader) throw new Error("ManageSieve is not connected");
    for (let line = ""; ; ) {
      const part = await this.reader.readLine();
      const length = LITERAL.exec(part)?.[1];
      if (length === undefined) return line + part;
      const text = await this.reader.readText(Number(length));
      line += `${part.replace(LITERAL, "")}"${text.replace(/[\\"]/g, "\\$&")}"`;
    }
  }

  /** Logs out if the connection is still open. */
  async logout(): Promise<void> {
    if (this.socket && !this.socket.destroyed) await this.command("LOGOUT").catch(() => {});
    this.close();
  }

  close(): void {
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
