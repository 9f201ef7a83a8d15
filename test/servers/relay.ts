import { type AddressInfo, connect, createServer, type Socket } from "node:net";
import { listen } from "../fixtures/loopback";

/** A TCP proxy in front of a local server. Each subclass does something different to the traffic. */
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

  /** Connects a new client to the server. */
  protected abstract join(client: Socket): void;

  protected callServer(): Socket {
    return connect(this.serverPort, "127.0.0.1");
  }
}
