/** How long one job may keep the event loop before the window and the network get their turn. */
const TURN_MS = 5;

const waiting: (() => void)[] = [];
let turnStart = 0;

/** Resolves in a later tick of the event loop. Of several waiting jobs, one resumes per tick. */
export function nextTurn(): Promise<void> {
  return new Promise((resume) => {
    if (waiting.push(resume) === 1) setImmediate(startNextTurn);
  });
}

function startNextTurn(): void {
  turnStart = performance.now();
  waiting.shift()?.();
  if (waiting.length > 0) setImmediate(startNextTurn);
}

export const isTurnOver = (): boolean => performance.now() - turnStart > TURN_MS;

/**
 * Works through a long list in batches, each in a turn of its own. A batch is as large as fits into a turn, but has at
 * least `batchMin` items.
 */
export async function processInTurns<T>(
  items: readonly T[],
  batchMin: number,
  work: (batch: T[]) => void,
  waitForTurn: () => Promise<void> = nextTurn,
): Promise<void> {
  let size = batchMin;
  for (let at = 0; at < items.length; ) {
    await waitForTurn();
    const batch = items.slice(at, at + size);
    work(batch);
    at += batch.length;
    const growth = TURN_MS / (performance.now() - turnStart);
    size = Math.max(batchMin, Math.round(size * Math.min(growth, 2)));
  }
}

/** Runs a generator to its end, with pauses, and returns its result. */
export async function runInTurns<T, R>(
  work: Iterator<T, R>,
  onItem: (item: T) => void = () => {},
): Promise<R> {
  await nextTurn();
  for (let step = work.next(); ; step = work.next()) {
    if (step.done) return step.value;
    onItem(step.value);
    if (isTurnOver()) await nextTurn();
  }
}

const FILTER_BATCH_MIN = 1000;

/** As `filter`, for lists that can be as long as a folder. */
export async function filterInTurns<T>(items: readonly T[], isWanted: (item: T) => boolean): Promise<T[]> {
  const wanted: T[] = [];
  await processInTurns(items, FILTER_BATCH_MIN, (batch) => {
    for (const item of batch) if (isWanted(item)) wanted.push(item);
  });
  return wanted;
}

const SLICE_BYTES = 64 * 1024;

/** Splits large data into slices, each in a turn of its own. */
export async function* inSlices(data: Uint8Array): AsyncGenerator<Buffer> {
  const bytes = Buffer.from(data.buffer, data.byteOffset, data.byteLength);
  for (let at = 0; at < bytes.length; at += SLICE_BYTES) {
    if (at > 0) await nextTurn();
    yield bytes.subarray(at, at + SLICE_BYTES);
  }
}

/** Joins pieces in shared memory, so that other threads can read them without a copy. */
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
