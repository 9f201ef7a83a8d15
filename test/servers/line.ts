import { type AddressInfo, connect, createServer, type Server, type Socket } from "node:net";
import { listen } from "../fixtures/loopback";

/** The way to a server, which a test can cut and mend. */
export class Line {
  private readonly open = new Set<Socket>();
  private isCut = false;
  /** How many have come this way. */
  connections = 0;

  private constructor(private readonly server: Server) {}

  static async to(port: number): Promise<Line> {
    const server = createServer();
    const line = new Line(server);
    server.on("connection", (client) => line.join(client, port));
    await listen(server);
    return line;
  }

  get port(): number {
    return (this.server.address() as AddressInfo).port;
  }

  get isInUse(): boolean {
    return this.open.size > 0;
  }

  cut(): void {
    this.isCut = true;
    for (const socket of this.open) socket.destroy();
  }

  mend(): void {
    this.isCut = false;
  }

  /** Nothing gets through any more, but nobody is told. */
  freeze(): void {
    for (const socket of this.open) socket.unpipe().pause();
  }

  close(): void {
    this.cut();
    this.server.close();
  }

  private join(client: Socket, port: number): void {
    if (this.isCut) {
      client.destroy();
      return;
    }
    this.connections++;
    const remote = connect(port, "127.0.0.1");
    for (const [socket, other] of [
      [client, remote],
      [remote, client],
    ] as const) {
      this.open.add(socket);
      socket.on("error", () => other.destroy());
      socket.on("close", () => {
        this.open.delete(socket);
        other.destroy();
      });
      socket.pipe(other);
    }
  }
}
