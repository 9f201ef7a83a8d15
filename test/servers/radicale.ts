import { type ChildProcess, spawn } from "node:child_process";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { createServer, type IncomingMessage, request, type Server } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { eventually } from "../fixtures/eventually";
import { freePorts, listen } from "../fixtures/loopback";
import type { MailUser } from "./mailServers";

/** A real address-book server on loopback, with one book "friends" of one user. */
export class Radicale {
  private constructor(
    readonly user: MailUser,
    readonly port: number,
    private readonly folder: string,
    private readonly server: ChildProcess,
  ) {}

  static async start(cards: Record<string, string> = {}): Promise<Radicale> {
    const folder = mkdtempSync(join(tmpdir(), "radicale-"));
    const user = { email: "anna@example.test", password: "secret-of-anna" };
    const { dav } = await freePorts("dav");
    writeFileSync(join(folder, "users"), `${user.email}:${user.password}\n`);
    const settings = {
      server: { hosts: `127.0.0.1:${dav}` },
      auth: {
        type: "htpasswd",
        htpasswd_filename: join(folder, "users"),
        htpasswd_encryption: "plain",
        delay: 0,
      },
      storage: { filesystem_folder: folder },
    };
    const config = Object.entries(settings).map(
      ([section, values]) =>
        `[${section}]\n${Object.entries(values)
          .map(([name, value]) => `${name} = ${value}\n`)
          .join("")}`,
    );
    writeFileSync(join(folder, "config"), config.join(""));
    const book = join(folder, "collection-root", user.email, "friends");
    mkdirSync(book, { recursive: true });
    writeFileSync(join(book, ".Radicale.props"), JSON.stringify({ tag: "VADDRESSBOOK" }));
    for (const [name, card] of Object.entries(cards)) writeFileSync(join(book, `${name}.vcf`), card);

    const server = spawn("radicale", ["--config", join(folder, "config")], { stdio: "ignore" });
    process.once("exit", () => server.kill());
    const radicale = new Radicale(user, dav, folder, server);
    await eventually(() =>
      fetch(radicale.url).then(
        () => true,
        () => false,
      ),
    );
    return radicale;
  }

  get url(): string {
    return `http://127.0.0.1:${this.port}/`;
  }

  get bookUrl(): string {
    return `${this.url}${encodeURIComponent(this.user.email)}/friends/`;
  }

  async ask(method: string, url: string, body?: string): Promise<string> {
    const { email, password } = this.user;
    const authorization = `Basic ${Buffer.from(`${email}:${password}`).toString("base64")}`;
    const response = await fetch(url, {
      method,
      headers: {
        authorization,
        ...(body && { "content-type": method === "PUT" ? "text/vcard" : "text/xml" }),
      },
      ...(body && { body }),
    });
    if (!response.ok) throw new Error(`Radicale answered ${response.status} to ${method}`);
    return response.text();
  }

  put(name: string, card: string): Promise<string> {
    return this.ask("PUT", `${this.bookUrl}${name}.vcf`, card);
  }

  delete(name: string): Promise<string> {
    return this.ask("DELETE", `${this.bookUrl}${name}.vcf`);
  }

  async stop(): Promise<void> {
    const ended = new Promise((resolve) => this.server.once("exit", resolve));
    this.server.kill();
    await ended;
    rmSync(this.folder, { recursive: true, force: true });
  }
}

export const aCard = (uid: string, name: string, email: string): string =>
  `BEGIN:VCARD\r\nVERSION:3.0\r\nUID:${uid}\r\nFN:${name}\r\nN:${name};;;;\r\nEMAIL:${email}\r\nEND:VCARD\r\n`;

/** Starts a proxy for a server. If `refuse` returns a status, the proxy answers with that instead. */
export async function standBefore(
  port: number,
  refuse: (request: IncomingMessage, body: string) => number | null,
): Promise<{ port: number; server: Server }> {
  const server = createServer(async (incoming, outgoing) => {
    const parts: Buffer[] = [];
    for await (const part of incoming) parts.push(part);
    const body = Buffer.concat(parts);
    const status = refuse(incoming, body.toString());
    if (status !== null) {
      outgoing.writeHead(status).end();
      return;
    }
    const { method, url, headers } = incoming;
    const forwarded = request({ host: "127.0.0.1", port, method, path: url, headers }, (answer) => {
      outgoing.writeHead(answer.statusCode ?? 500, answer.headers);
      answer.pipe(outgoing);
    });
    forwarded.end(body);
  });
  return { port: await listen(server), server };
}
