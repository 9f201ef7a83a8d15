import type { Socket } from "node:net";
import { Relay } from "./relay";

/** A relay whose connections a test can cut, restore or freeze. */
export class CuttableRelay extends Relay {
  private readonly open = new Set<Socket>();
  private isCut = false;
  /** How many connections have been relayed. */
  connections = 0;

  get isInUse(): boolean {
    return this.open.size > 0;
  }

  cut(): void {
    this.isCut = true;
    for (const socket of this.open) socket.destroy();
  }

  restore(): void {
    this.isCut = false;
  }

  /** Stops passing data on without closing the connections. */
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
