/** The value that so large a part of them doesn't exceed: 0.5 for the median, 1 for the largest. */
export function percentile(values: readonly number[], part: number): number {
  const sorted = [...values].sort((one, other) => one - other);
  return sorted[Math.floor((sorted.length - 1) * part)] ?? 0;
}
