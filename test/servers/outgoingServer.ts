import { createServer, type Socket } from "node:net";
import { createInterface } from "node:readline";
import { listen } from "../fixtures/loopback";

/** An outgoing server that drops the mail, and refuses whom a test wants it to. */
export class OutgoingServer {
  /** The reply that refuses a recipient, such as "550 Unknown user". `accepted` people have got a message before. */
  refuse: (address: string, accepted: number) => string | undefined = () => undefined;
  /** Everybody who has got a message, once for each. */
  readonly recipients: string[] = [];
  port = 0;
  private readonly server = createServer((client) => this.join(client));

  async start(): Promise<this> {
    this.port = await listen(this.server);
    return this;
  }

  close(): void {
    this.server.close();
  }

  private join(client: Socket): void {
    let to: string[] = [];
    let isText = false;
    const replyTo = (line: string): string | null => {
      if (isText && line !== ".") return null;
      if (isText) {
        isText = false;
        this.recipients.push(...to.splice(0));
        return "250 Accepted";
      }
      const [, address] = /^RCPT TO:<(.*?)>/.exec(line) ?? [];
      if (address) {
        const refusal = this.refuse(address, this.recipients.length + to.length);
        if (!refusal) to.push(address);
        return refusal ?? "250 OK";
      }
      if (line.startsWith("MAIL")) to = [];
      isText = line === "DATA";
      if (isText) return "354 Go on";
      if (line.startsWith("EHLO")) return "250 AUTH PLAIN";
      return line.startsWith("AUTH") ? "235 Welcome" : "250 OK";
    };
    client.on("error", () => {});
    client.write("220 Ready\r\n");
    createInterface(client).on("line", (line) => {
      const reply = replyTo(line);
      if (reply) client.write(`${reply}\r\n`);
    });
  }
}
