import type { Socket } from "node:net";

/** No real list of scripts is longer; a server that sends more is hostile. */
const RESPONSE_BYTES_MAX = 4 * 1024 * 1024;

export class SieveTimeout extends Error {
  constructor() {
    super("ManageSieve timed out");
  }
}

/** Reads lines and texts from a socket, waiting until they are there. */
export class SocketReader {
  private received = Buffer.alloc(0);
  private isClosed = false;
  /** Ends the current wait. */
  private onChange = () => {};
  private deadline = 0;
  private responseBytes = 0;

  constructor(
    socket: Socket,
    private readonly timeoutMs: number,
  ) {
    socket.on("data", (data: Buffer) => {
      this.received = Buffer.concat([this.received, data]);
      this.onChange();
    });
    const end = () => {
      this.isClosed = true;
      this.onChange();
    };
    socket.on("error", end).on("close", end);
  }

  /** The limits on time and size apply to a whole response. */
  beginResponse(): void {
    this.deadline = Date.now() + this.timeoutMs;
    this.responseBytes = 0;
  }

  /** Without its line break. */
  async readLine(): Promise<string> {
    let end = this.received.indexOf("\r\n");
    while (end < 0) {
      await this.waitForData();
      end = this.received.indexOf("\r\n");
    }
    const line = this.take(end);
    this.take(2);
    return line;
  }

  async readText(bytes: number): Promise<string> {
    while (this.received.length < bytes) await this.waitForData();
    return this.take(bytes);
  }

  private take(bytes: number): string {
    const text = this.received.toString("utf8", 0, bytes);
    this.received = this.received.subarray(bytes);
    this.responseBytes += bytes;
    return text;
  }

  private async waitForData(): Promise<void> {
    if (this.isClosed) throw new Error("ManageSieve connection closed");
    if (this.responseBytes + this.received.length > RESPONSE_BYTES_MAX) {
      throw new Error("ManageSieve answer too long");
    }
    const hasChanged = await new Promise<boolean>((resolve) => {
      const timeout = setTimeout(() => resolve(false), this.deadline - Date.now());
      this.onChange = () => {
        clearTimeout(timeout);
        resolve(true);
      };
    });
    if (!hasChanged) throw new SieveTimeout();
  }
}
