import { setImmediate } from "node:timers/promises";

/** How long one piece of work may go on before others get their turn. */
export const TURN_MS = 4;

/** Lets everything that waits go first. */
export const nextTurn = (): Promise<void> => setImmediate();

/** Works through much in short turns, between which the rest of the program goes on. */
export async function inTurns<T>(
  items: readonly T[],
  size: number,
  work: (batch: T[]) => void,
): Promise<void> {
  let since = performance.now();
  for (let at = 0; at < items.length; at += size) {
    if (performance.now() - since > TURN_MS) {
      await nextTurn();
      since = performance.now();
    }
    work(items.slice(at, at + size));
  }
}

const SLICE_BYTES = 64 * 1024;

/** Much data in slices, each in a turn of its own. */
export async function* inSlices(data: Uint8Array): AsyncGenerator<Buffer> {
  const bytes = Buffer.from(data.buffer, data.byteOffset, data.byteLength);
  for (let at = 0; at < bytes.length; at += SLICE_BYTES) {
    if (at > 0) await nextTurn();
    yield bytes.subarray(at, at + SLICE_BYTES);
  }
}

/** Puts pieces together in memory that other threads can read, so that nothing is copied for them. */
export async function joinInTurns(pieces: readonly Uint8Array[]): Promise<Buffer> {
  const size = pieces.reduce((sum, { length }) => sum + length, 0);
  const whole = Buffer.from(new SharedArrayBuffer(size));
  let at = 0;
  for (const piece of pieces) {
    if (at > 0) await nextTurn();
    whole.set(piece, at);
    at += piece.length;
  }
  return whole;
}
