import type { Socket } from "node:net";
import { Relay } from "./relay";

/** The way to a server, which a test can cut and mend. */
export class Line extends Relay {
  private readonly open = new Set<Socket>();
  private isCut = false;
  /** How many have come this way. */
  connections = 0;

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

  override close(): void {
    this.cut();
    super.close();
  }

  protected join(client: Socket): void {
    if (this.isCut) {
      client.destroy();
      return;
    }
    this.connections++;
    const remote = this.callServer();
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
