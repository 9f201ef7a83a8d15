const TURN_MS = 10;

/** Works through much in short turns, between which the rest of the program goes on. */
export async function inTurns<T>(
  items: readonly T[],
  size: number,
  work: (batch: T[]) => void,
): Promise<void> {
  let since = performance.now();
  for (let at = 0; at < items.length; at += size) {
    if (performance.now() - since > TURN_MS) {
      await new Promise((resolve) => setImmediate(resolve));
      since = performance.now();
    }
    work(items.slice(at, at + size));
  }
}
