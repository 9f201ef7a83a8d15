const ENTRIES_MAX = 4096;

/** The same function with the answers it has given kept; when there are too many, all are forgotten. */
export function memo(fn: (text: string) => string): (text: string) => string {
  const known = new Map<string, string>();
  return (text) => {
    const held = known.get(text);
    if (held !== undefined) return held;
    const result = fn(text);
    if (known.size >= ENTRIES_MAX) known.clear();
    known.set(text, result);
    return result;
  };
}
