import { toChunks } from "./encode";
import { type Base64Codec, CHUNK_SIZE } from "./format";

/** Sends values in order, each with its content at the time of `send`. */
export class ChunkSender {
  private readonly waiting: { first: string; rest: Generator<string> }[] = [];
  private running = false;

  /** `post` delivers chunks; the next ones wait until it is done. */
  constructor(
    private readonly base64: Base64Codec,
    private readonly post: (chunks: string[]) => Promise<void>,
  ) {}

  send(value: unknown): void {
    const rest = toChunks(value, this.base64);
    this.waiting.push({ first: rest.next().value as string, rest });
    if (!this.running) void this.run();
  }

  private async run(): Promise<void> {
    this.running = true;
    while (this.waiting.length > 0) {
      await this.post(this.takeNextChunks()).catch(() => this.waiting.splice(0));
    }
    this.running = false;
  }

  /** Small values that are waiting are sent together. */
  private takeNextChunks(): string[] {
    const chunks: string[] = [];
    let size = 0;
    while (this.waiting.length > 0 && size < CHUNK_SIZE) {
      const value = this.waiting[0]!;
      chunks.push(value.first);
      size += value.first.length;
      const next = value.rest.next();
      if (next.done) this.waiting.shift();
      else value.first = next.value;
    }
    return chunks;
  }
}
