/**
 * How a value crosses between core and page. Each side hands texts to the other in order; a large value goes as many
 * small texts, so that neither side is busy with it for long. Byte arrays, as base64, and long texts travel after the
 * value's JSON.
 */

/** Characters per piece; the page takes a few milliseconds to read one. */
export const PIECE = 256 * 1024;
const PIECE_BYTES = (PIECE / 4) * 3;

/** The first character of a text says what it carries, so the reader can find the next value after a broken one. */
const MORE_JSON = "+";
const LAST_JSON = ".";
const CONTENT = "~";

export interface Base64 {
  encode(bytes: Uint8Array): string;
  decode(text: string): Uint8Array;
}

type Path = (string | number)[];

/** A value that is sent after the JSON: a byte array or a long text of that length, or `undefined`. */
type Gap = [path: Path, length: number | null, kind?: "text"];

/** The texts that carry a value, generated one at a time. */
export function* toPieces(value: unknown, base64: Base64): Generator<string> {
  const gaps: Gap[] = [];
  const apart: (Uint8Array | string)[] = [];
  const plain = withoutGaps(value, [], gaps, apart);
  const json = [...slicesOf(JSON.stringify([plain, gaps]))];
  for (const [i, slice] of json.entries()) yield (i < json.length - 1 ? MORE_JSON : LAST_JSON) + slice;
  for (const content of apart) {
    if (typeof content === "string") {
      for (const slice of slicesOf(content)) yield CONTENT + slice;
      continue;
    }
    for (let at = 0; at < content.length; at += PIECE_BYTES) {
      yield CONTENT + base64.encode(content.subarray(at, at + PIECE_BYTES));
    }
  }
}

function* slicesOf(text: string): Generator<string> {
  for (let start = 0, end = 0; start < text.length; start = end) {
    end = splitsPair(text, start + PIECE) ? start + PIECE + 1 : start + PIECE;
    yield text.slice(start, end);
  }
}

function splitsPair(text: string, at: number): boolean {
  const code = text.charCodeAt(at - 1);
  return at < text.length && code >= 0xd800 && code <= 0xdbff;
}

/** `path` leads to the value, and is restored before this returns. */
function withoutGaps(value: unknown, path: Path, gaps: Gap[], apart: (Uint8Array | string)[]): unknown {
  if (value === undefined) {
    gaps.push([[...path], null]);
    return null;
  }
  if (value instanceof Uint8Array) {
    gaps.push([[...path], value.length]);
    apart.push(value);
    return null;
  }
  if (typeof value === "string" && value.length > PIECE) {
    gaps.push([[...path], value.length, "text"]);
    apart.push(value);
    return null;
  }
  if (value === null || typeof value !== "object" || "toJSON" in value) return value;
  const inside = (key: string | number, item: unknown) => {
    path.push(key);
    const plain = withoutGaps(item, path, gaps, apart);
    path.pop();
    return plain;
  };
  if (Array.isArray(value)) return value.map((item, i) => inside(i, item));
  const plain: Record<string, unknown> = {};
  for (const [key, item] of Object.entries(value)) {
    if (item === undefined) continue;
    // Assigning to this key would set the prototype and add no field.
    if (key === "__proto__")
      Object.defineProperty(plain, key, { value: inside(key, item), enumerable: true });
    else plain[key] = inside(key, item);
  }
  return plain;
}

/** A text that has not fully arrived. */
interface Unfinished {
  path: Path;
  text: string;
  length: number;
}

/** Rebuilds values from the texts of the other side. A value that can't be read fails alone. */
export class PieceReader {
  private json = "";
  private root: { value: unknown } | null = null;
  private awaited: (Uint8Array | Unfinished)[] = [];
  private filled = 0;

  /** `fail` also gets the part of the value that could be read, if any. */
  constructor(
    private readonly base64: Base64,
    private readonly deliver: (value: unknown) => void,
    private readonly fail: (error: unknown, partial: unknown) => void,
  ) {}

  take(piece: string): void {
    if (this.root && piece[0] !== CONTENT) this.giveUp(new Error("a value ended too early"));
    try {
      this.read(piece[0], piece.slice(1));
    } catch (error) {
      this.giveUp(error);
    }
    if (this.root && this.awaited.length === 0) {
      const { value } = this.root;
      this.root = null;
      this.deliver(value);
    }
  }

  private read(mark: string | undefined, text: string): void {
    if (mark !== CONTENT) this.json += text;
    // Content without a value is left over from one that failed.
    else if (this.root) this.fill(this.root, text);
    if (mark === LAST_JSON) this.open();
  }

  private giveUp(error: unknown): void {
    const partial = this.root?.value;
    this.json = "";
    this.root = null;
    this.awaited = [];
    this.filled = 0;
    this.fail(error, partial);
  }

  private open(): void {
    const [value, gaps] = JSON.parse(this.json) as [unknown, Gap[]];
    this.json = "";
    this.root = { value };
    for (const [path, length, kind] of gaps) {
      if (kind === "text") {
        this.awaited.push({ path, text: "", length: length ?? 0 });
        continue;
      }
      const content = length === null ? undefined : new Uint8Array(length);
      put(this.root, ["value", ...path], content);
      if (content?.length) this.awaited.push(content);
    }
  }

  private fill(root: object, piece: string): void {
    const target = this.awaited[0]!;
    if (target instanceof Uint8Array) {
      const bytes = this.base64.decode(piece);
      target.set(bytes, this.filled);
      this.filled += bytes.length;
      if (this.filled < target.length) return;
      this.filled = 0;
    } else {
      target.text += piece;
      if (target.text.length < target.length) return;
      put(root, ["value", ...target.path], target.text);
    }
    this.awaited.shift();
  }
}

function put(root: object, path: Path, content: unknown): void {
  let holder = root as Record<string | number, unknown>;
  for (const [depth, key] of path.entries()) {
    if (!Object.hasOwn(holder, key)) throw new Error("a value came with a place that it does not have");
    if (depth === path.length - 1) holder[key] = content;
    else holder = holder[key] as Record<string | number, unknown>;
  }
}

/** Sends values in order, each with its content at the time of `send`. */
export class PieceSender {
  private readonly waiting: { first: string; rest: Generator<string> }[] = [];
  private running = false;

  /** `post` delivers texts; the next ones wait until it is done. */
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

  /** Small values that are waiting are sent together. */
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
