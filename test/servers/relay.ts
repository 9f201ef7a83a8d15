import { type AddressInfo, connect, createServer, type Socket } from "node:net";
import { listen } from "../fixtures/loopback";

/** Stands before a server on this computer. Each kind does something of its own to what passes. */
export abstract class Relay {
  private readonly server = createServer((client) => this.join(client));

  constructor(private readonly serverPort: number) {}

  async start(): Promise<this> {
    await listen(this.server);
    return this;
  }

  get port(): number {
    return (this.server.address() as AddressInfo).port;
  }

  close(): void {
    this.server.close();
  }

  /** Leads a new client to the server. */
  protected abstract join(client: Socket): void;

  protected callServer(): Socket {
    return connect(this.serverPort, "127.0.0.1");
  }
}
