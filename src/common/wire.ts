/**
 * How a value crosses between core and page. Each side hands texts to the other in order; a large value goes as many
 * small texts, so that neither side is busy with it for long. Byte arrays travel as base64 after the value's JSON.
 */

/** Characters of one text; reading one takes the page a few milliseconds. */
const PIECE = 256 * 1024;
const PIECE_BYTES = (PIECE / 4) * 3;

export interface Base64 {
  encode(bytes: Uint8Array): string;
  decode(text: string): Uint8Array;
}

/** What JSON can't hold: where it lies in the value, and the length of a byte array or null for `undefined`. */
type Gap = [path: (string | number)[], bytes: number | null];

/** The texts that carry a value, made as they are asked for. */
export function* toPieces(value: unknown, base64: Base64): Generator<string> {
  const gaps: Gap[] = [];
  const arrays: Uint8Array[] = [];
  const plain = withoutGaps(value, [], gaps, arrays);
  const json = JSON.stringify([plain, gaps]);
  let start = 0;
  while (json.length - start > PIECE) {
    const end = splitsPair(json, start + PIECE) ? start + PIECE + 1 : start + PIECE;
    yield `+${json.slice(start, end)}`;
    start = end;
  }
  yield `.${json.slice(start)}`;
  for (const bytes of arrays) {
    for (let at = 0; at < bytes.length; at += PIECE_BYTES) {
      yield base64.encode(bytes.subarray(at, at + PIECE_BYTES));
    }
  }
}

function splitsPair(text: string, at: number): boolean {
  const code = text.charCodeAt(at - 1);
  return code >= 0xd800 && code <= 0xdbff;
}

function withoutGaps(value: unknown, path: (string | number)[], gaps: Gap[], arrays: Uint8Array[]): unknown {
  if (value === undefined || value instanceof Uint8Array) {
    gaps.push([path, value ? value.length : null]);
    if (value) arrays.push(value);
    return null;
  }
  if (Array.isArray(value)) return value.map((item, i) => withoutGaps(item, [...path, i], gaps, arrays));
  if (value === null || typeof value !== "object" || "toJSON" in value) return value;
  const plain: Record<string, unknown> = {};
  for (const [key, item] of Object.entries(value)) {
    if (item !== undefined) plain[key] = withoutGaps(item, [...path, key], gaps, arrays);
  }
  return plain;
}

/** Puts values together again from the texts of the other side. */
export class PieceReader {
  private json = "";
  private root: { value: unknown } | null = null;
  private awaited: Uint8Array[] = [];
  private filled = 0;

  constructor(
    private readonly base64: Base64,
    private readonly deliver: (value: unknown) => void,
  ) {}

  take(piece: string): void {
    if (this.root) this.fill(this.base64.decode(piece));
    else {
      this.json += piece.slice(1);
      if (piece[0] === ".") this.open();
    }
    if (this.root && this.awaited.length === 0) {
      const { value } = this.root;
      this.root = null;
      this.deliver(value);
    }
  }

  private open(): void {
    const [value, gaps] = JSON.parse(this.json) as [unknown, Gap[]];
    this.json = "";
    this.root = { value };
    for (const [path, length] of gaps) {
      const content = length === null ? undefined : new Uint8Array(length);
      put(this.root, ["value", ...path], content);
      if (content?.length) this.awaited.push(content);
    }
  }

  private fill(bytes: Uint8Array): void {
    const target = this.awaited[0]!;
    target.set(bytes, this.filled);
    this.filled += bytes.length;
    if (this.filled < target.length) return;
    this.awaited.shift();
    this.filled = 0;
  }
}

function put(root: object, path: (string | number)[], content: unknown): void {
  let holder = root as Record<string | number, unknown>;
  for (const [depth, key] of path.entries()) {
    if (!Object.hasOwn(holder, key)) throw new Error("a value came with a place that it does not have");
    if (depth === path.length - 1) holder[key] = content;
    else holder = holder[key] as Record<string | number, unknown>;
  }
}

/** Sends values one after the other, each as it is at the moment of `send`. */
export class PieceSender {
  private readonly waiting: { first: string; rest: Generator<string> }[] = [];
  private running = false;

  /** `post` hands texts over; the next ones wait until it is done. */
  constructor(
    private readonly base64: Base64,
    private readonly post: (pieces: string[]) => Promise<void>,
  ) {}

  send(value: unknown): void {
    const rest = toPieces(value, this.base64);
    this.waiting.push({ first: rest.next().value as string, rest });
    if (!this.running) void this.run();
  }

  private async run(): Promise<void> {
    this.running = true;
    while (this.waiting.length > 0) {
      await this.post(this.nextPieces()).catch(() => this.waiting.splice(0));
    }
    this.running = false;
  }

  /** Small values that wait together go together. */
  private nextPieces(): string[] {
    const pieces: string[] = [];
    let size = 0;
    while (this.waiting.length > 0 && size < PIECE) {
      const value = this.waiting[0]!;
      pieces.push(value.first);
      size += value.first.length;
      const next = value.rest.next();
      if (next.done) this.waiting.shift();
      else value.first = next.value;
    }
    return pieces;
  }
}
