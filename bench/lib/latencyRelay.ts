import type { Socket } from "node:net";
import { Relay } from "../../test/servers/relay";

/** A relay that adds the latency of a distant server, and counts requests and bytes. */
export class LatencyRelay extends Relay {
  bytes = 0;
  requests = 0;

  constructor(
    port: number,
    private readonly roundTripMs: number,
  ) {
    super(port);
  }

  protected join(client: Socket): void {
    const remote = this.callServer();
    this.pass(client, remote, () => this.requests++);
    this.pass(remote, client, () => {});
  }

  private pass(from: Socket, to: Socket, count: () => void): void {
    from.on("error", () => to.destroy());
    from.on("close", () => to.destroy());
    from.on("data", (data) => {
      this.bytes += data.length;
      count();
      if (this.roundTripMs === 0) to.write(data);
      else setTimeout(() => to.destroyed || to.write(data), this.roundTripMs / 2);
    });
  }
}
