/** For so long after its last movement over the rows, the mouse may be about to press one of them. */
const AIMING_MS = 500;

let movedAt = Number.NEGATIVE_INFINITY;

/** Call this when the mouse moves over the rows. */
export function noteAiming(): void {
  movedAt = performance.now();
}

/** Waits while the user aims at a row: if new mail pushed the rows down now, the click would hit another one. */
export async function waitWhileAiming(): Promise<void> {
  for (;;) {
    const remainingMs = movedAt + AIMING_MS - performance.now();
    if (remainingMs <= 0) return;
    await new Promise((resolve) => setTimeout(resolve, remainingMs));
  }
}
