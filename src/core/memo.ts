const ENTRIES_MAX = 4096;

/** Caches the function's results. A full cache starts over. */
export function memo(fn: (text: string) => string): (text: string) => string {
  const cache = new Map<string, string>();
  return (text) => {
    const cached = cache.get(text);
    if (cached !== undefined) return cached;
    const result = fn(text);
    if (cache.size >= ENTRIES_MAX) cache.clear();
    cache.set(text, result);
    return result;
  };
}
