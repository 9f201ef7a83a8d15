import type { Socket } from "node:net";
import { setTimeout as sleep } from "node:timers/promises";
import { Relay } from "./relay";

const LONGEST_DELAY_MS = 40;

/** A relay that randomly delays data, drops connections, or passes on only part of a chunk. */
export class FlakyRelay extends Relay {
  /** While true, all traffic passes undisturbed. */
  isQuiet = false;
  breaks = 0;

  constructor(
    port: number,
    /** The probability that a chunk of data causes the connection to drop. */
    private readonly risk: number,
    private readonly random: () => number,
  ) {
    super(port);
  }

  protected join(client: Socket): void {
    const remote = this.callServer();
    this.pass(client, remote);
    this.pass(remote, client);
  }

  private pass(from: Socket, to: Socket): void {
    let isBroken = false;
    let last = Promise.resolve();
    from.on("error", () => to.destroy());
    from.on("close", () => void last.then(() => to.destroy()));
    from.on("data", (data) => {
      last = last.then(async () => {
        if (!this.isQuiet && this.random() < 0.2) await sleep(this.random() * LONGEST_DELAY_MS);
        isBroken ||= to.destroyed;
        if (!isBroken && !this.isQuiet && this.random() < this.risk) {
          isBroken = true;
          this.breaks++;
          const half = Math.floor(data.length * this.random());
          if (half > 0 && this.random() < 0.5) to.write(data.subarray(0, half));
          from.destroy();
          to.end();
        }
        if (!isBroken) to.write(data);
      });
    });
  }
}
