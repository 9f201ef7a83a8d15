/** The value that the given fraction of the values doesn't exceed: 0.5 for the median, 1 for the maximum. */
export function percentile(values: readonly number[], part: number): number {
  const sorted = [...values].sort((one, other) => one - other);
  return sorted[Math.floor((sorted.length - 1) * part)] ?? 0;
}
