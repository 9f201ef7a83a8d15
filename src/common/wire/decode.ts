import { type Base64Codec, CONTENT, type DetachedContent, LAST_JSON, type Path } from "./format";

/** Detached content that has not fully arrived. */
interface MissingContent {
  /** Adds a chunk, and returns whether the content is complete. */
  write(chunk: string): boolean;
}

interface PartialValue {
  /** Holds the value, so that a path can lead to the value itself. */
  root: { value: unknown };
  /** In the order in which the contents arrive. */
  missing: MissingContent[];
}

/** Rebuilds values from the chunks of the other side. A value that can't be read fails alone. */
export class ChunkReader {
  private json = "";
  /** The value whose JSON has arrived. */
  private partial: PartialValue | null = null;

  /** `fail` also gets the part of the value that could be read, if any. */
  constructor(
    private readonly base64: Base64Codec,
    private readonly deliver: (value: unknown) => void,
    private readonly fail: (error: unknown, partial: unknown) => void,
  ) {}

  receive(chunk: string): void {
    if (this.partial && chunk[0] !== CONTENT) this.giveUp(new Error("a value ended too early"));
    try {
      this.read(chunk[0], chunk.slice(1));
    } catch (error) {
      this.giveUp(error);
    }
    if (this.partial?.missing.length === 0) {
      const { value } = this.partial.root;
      this.partial = null;
      this.deliver(value);
    }
  }

  private read(mark: string | undefined, text: string): void {
    if (mark !== CONTENT) this.json += text;
    // Content without a value is left over from one that failed.
    else if (this.partial?.missing[0]?.write(text)) this.partial.missing.shift();
    if (mark === LAST_JSON) this.readJson();
  }

  private readJson(): void {
    const [value, detached] = JSON.parse(this.json) as [unknown, DetachedContent[]];
    this.json = "";
    const { root, missing } = (this.partial = { root: { value }, missing: [] as MissingContent[] });
    for (const [path, length, kind] of detached) {
      if (kind === "text") {
        missing.push(new MissingText(length ?? 0, (text) => put(root, path, text)));
        continue;
      }
      const bytes = length === null ? undefined : new Uint8Array(length);
      put(root, path, bytes);
      if (bytes?.length) missing.push(new MissingBytes(bytes, this.base64));
    }
  }

  private giveUp(error: unknown): void {
    const partial = this.partial?.root.value;
    this.json = "";
    this.partial = null;
    this.fail(error, partial);
  }
}

class MissingBytes implements MissingContent {
  private filled = 0;

  constructor(
    private readonly bytes: Uint8Array,
    private readonly base64: Base64Codec,
  ) {}

  write(chunk: string): boolean {
    const part = this.base64.decode(chunk);
    this.bytes.set(part, this.filled);
    this.filled += part.length;
    return this.filled >= this.bytes.length;
  }
}

class MissingText implements MissingContent {
  private text = "";

  constructor(
    private readonly length: number,
    private readonly finish: (text: string) => void,
  ) {}

  write(chunk: string): boolean {
    this.text += chunk;
    if (this.text.length < this.length) return false;
    this.finish(this.text);
    return true;
  }
}

function put(root: { value: unknown }, path: Path, content: unknown): void {
  let holder = root as Record<string | number, unknown>;
  for (const [depth, key] of ["value", ...path].entries()) {
    if (!Object.hasOwn(holder, key)) throw new Error("a value came with a place that it does not have");
    if (depth === path.length) holder[key] = content;
    else holder = holder[key] as Record<string | number, unknown>;
  }
}
