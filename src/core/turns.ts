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
