import {
  type Base64Codec,
  CHUNK_SIZE,
  CONTENT,
  type DetachedContent,
  LAST_JSON,
  MORE_JSON,
  type Path,
} from "./format";

const CHUNK_BYTES = (CHUNK_SIZE / 4) * 3;

type Content = Uint8Array | string;

/** The chunks that carry a value, generated one at a time. */
export function* toChunks(value: unknown, base64: Base64Codec): Generator<string> {
  const detached: DetachedContent[] = [];
  const contents: Content[] = [];
  const rest = detachContents(value, [], detached, contents);
  const json = [...slicesOf(JSON.stringify([rest, detached]))];
  for (const [i, slice] of json.entries()) yield (i < json.length - 1 ? MORE_JSON : LAST_JSON) + slice;
  for (const content of contents) yield* contentChunks(content, base64);
}

function* contentChunks(content: Content, base64: Base64Codec): Generator<string> {
  if (typeof content === "string") {
    for (const slice of slicesOf(content)) yield CONTENT + slice;
    return;
  }
  for (let at = 0; at < content.length; at += CHUNK_BYTES) {
    yield CONTENT + base64.encode(content.subarray(at, at + CHUNK_BYTES));
  }
}

function* slicesOf(text: string): Generator<string> {
  for (let start = 0, end = 0; start < text.length; start = end) {
    end = splitsSurrogatePair(text, start + CHUNK_SIZE) ? start + CHUNK_SIZE + 1 : start + CHUNK_SIZE;
    yield text.slice(start, end);
  }
}

function splitsSurrogatePair(text: string, at: number): boolean {
  const code = text.charCodeAt(at - 1);
  return at < text.length && code >= 0xd800 && code <= 0xdbff;
}

/**
 * Returns the value with `null` in place of its byte arrays and long texts, and adds those to `detached` and
 * `contents`. `path` is the value's position; it is modified during the call and restored afterwards.
 */
function detachContents(
  value: unknown,
  path: Path,
  detached: DetachedContent[],
  contents: Content[],
): unknown {
  if (value === undefined) {
    detached.push([[...path], null]);
    return null;
  }
  if (value instanceof Uint8Array) {
    detached.push([[...path], value.length]);
    contents.push(value);
    return null;
  }
  if (typeof value === "string" && value.length > CHUNK_SIZE) {
    detached.push([[...path], value.length, "text"]);
    contents.push(value);
    return null;
  }
  if (value === null || typeof value !== "object" || "toJSON" in value) return value;
  const detachIn = (key: string | number, item: unknown) => {
    path.push(key);
    const rest = detachContents(item, path, detached, contents);
    path.pop();
    return rest;
  };
  if (Array.isArray(value)) return value.map((item, i) => detachIn(i, item));
  const rest: Record<string, unknown> = {};
  for (const [key, item] of Object.entries(value)) {
    if (item === undefined) continue;
    // Assigning to this key would set the prototype and add no field.
    if (key === "__proto__")
      Object.defineProperty(rest, key, { value: detachIn(key, item), enumerable: true });
    else rest[key] = detachIn(key, item);
  }
  return rest;
}
