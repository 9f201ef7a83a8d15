import { CHUNK_SIZE } from "../../../common/wire/format";

/** Room for the largest file that a plug-in may save (50 MB, as base64) and for its other requests. */
export const MESSAGE_SIZE_MAX = 75_000_000;
/** Chosen so that the window can read and pass on the maximum number of fields in about 40 ms. */
const FIELD_SIZE = 550;

/**
 * An estimate of the message's size as text. A value that is referenced twice counts twice, since it is copied each
 * time: a few small objects could unfold into more than the memory holds.
 */
export function estimateSize(message: unknown): number {
  const waiting = [{ item: message, pathLength: 0 }];
  let size = 0;
  while (waiting.length > 0 && size <= MESSAGE_SIZE_MAX) {
    const { item, pathLength } = waiting.pop()!;
    const value = exposeContent(item);
    size += FIELD_SIZE;
    // A long text is sent separately, together with the names of all the fields that lead to it.
    if (typeof value === "string") size += value.length + (value.length > CHUNK_SIZE ? pathLength : 0);
    if (typeof value !== "object" || value === null) continue;
    // Bytes sent in place of text are passed on as fields too. A sparse array can be long but empty.
    const length = ArrayBuffer.isView(value) ? value.byteLength : Array.isArray(value) ? value.length : 0;
    const least = size + length * FIELD_SIZE;
    if (least > MESSAGE_SIZE_MAX) return least;
    for (const [name, item] of Object.entries(value)) {
      size += name.length;
      waiting.push({ item, pathLength: pathLength + name.length });
    }
  }
  return size;
}

/** Exposes the content of maps, sets and errors, which isn't in their enumerable fields. */
function exposeContent(value: unknown): unknown {
  if (value instanceof Map || value instanceof Set) return [...value];
  return value instanceof Error ? [value.message, value.cause] : value;
}
