import { Readable } from "node:stream";
import type { MimeNode, SplitterChunk } from "@zone-eu/mailsplit";
import { inSlices } from "../turns";

/** Nested multiparts and attached messages. Ordinary mail has fewer than ten levels. */
const LEVELS_MAX = 100;
const PARTS_MAX = 5000;
/** Of all parts together. A header of many short lines costs the parser fifty times its size in memory. */
const HEADER_BYTES_MAX = 2_000_000;

/**
 * The part of a message that the parser can read within seconds: all of it, unless someone built the message to
 * occupy the program. One megabyte is enough for 20,000 parts inside each other, which would take the parser a minute
 * and two gigabytes. This uses the parser's own splitter, so that both see the same parts.
 */
export async function readableStart(raw: Uint8Array): Promise<Uint8Array> {
  // Imported on first use, so that it doesn't delay the window at start-up.
  const { Splitter } = await import("@zone-eu/mailsplit");
  const splitter = new Splitter({ maxChildNodes: Number.POSITIVE_INFINITY });
  const chunks: AsyncIterable<SplitterChunk> = Readable.from(inSlices(raw), { objectMode: false }).pipe(
    splitter,
  );
  let end = 0;
  let parts = 0;
  let headerBytes = 0;
  let last: MimeNode | null = null;
  try {
    for await (const chunk of chunks) {
      const isHeader = chunk.type === "node";
      // A part without a header shows only by its delimiter.
      const part = isHeader ? chunk : chunk.node;
      if (part !== last) parts += 1;
      last = part;
      const { length } = isHeader ? chunk.getHeaders() : chunk.value;
      if (isHeader) headerBytes += length;
      if (parts > PARTS_MAX || headerBytes > HEADER_BYTES_MAX || levelOf(part) > LEVELS_MAX) {
        return raw.subarray(0, end);
      }
      end += length;
    }
    return raw;
  } catch {
    // One part's header is too large. If it is the message's own, the parser refuses the message.
    return end > 0 ? raw.subarray(0, end) : raw;
  }
}

function levelOf(part: MimeNode): number {
  let level = 0;
  for (let outer = part.parentNode; outer; outer = outer.parentNode) level += 1;
  return level;
}
