import { MINUTE_MS } from "../../../common/time";

/** Bytes a minute: twice the largest package. Each file is held in memory, in the core and in the browser. */
const SERVED_BYTES_MAX = 100 * 1024 * 1024;
/** An honest plug-in may run into the limit above, but it doesn't go on asking. */
const REQUESTED_BYTES_MAX = 4 * SERVED_BYTES_MAX;

/** Counts the bytes that were requested for each plug-in within a minute. */
export class FileBudget {
  private readonly minutes = new Map<string, { start: number; requestedBytes: number }>();

  /** `onFlood` is called at most once a minute for each plug-in. */
  constructor(private readonly onFlood: (pluginId: string) => void = () => {}) {}

  /** Counts the bytes, and returns whether they may be served. */
  tryUse(pluginId: string, bytes: number): boolean {
    const now = performance.now();
    const known = this.minutes.get(pluginId);
    const { start, requestedBytes: before } =
      known && now - known.start < MINUTE_MS ? known : { start: now, requestedBytes: 0 };
    const requestedBytes = before + bytes;
    this.minutes.set(pluginId, { start, requestedBytes });
    if (before <= REQUESTED_BYTES_MAX && requestedBytes > REQUESTED_BYTES_MAX) this.onFlood(pluginId);
    return requestedBytes <= SERVED_BYTES_MAX;
  }

  reset(pluginId: string): void {
    this.minutes.delete(pluginId);
  }
}
