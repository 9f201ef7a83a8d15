/** For so long after its last movement over the rows, the mouse may be about to press one of them. */
const AIMING_MS = 2000;

let movedAt = Number.NEGATIVE_INFINITY;

/** Call this when the mouse moves over the rows. */
export function noteAiming(): void {
  movedAt = performance.now();
}

export const isAiming = (): boolean => performance.now() - movedAt < AIMING_MS;
