/**
 * Returns the fresh rows, reusing the old object for each unchanged row and the old array if nothing changed,
 * so that only changed rows re-render.
 */
export function reuseUnchangedItems<Row extends { id: string }>(shown: Row[], fresh: Row[]): Row[] {
  const before = new Map(shown.map((row) => [row.id, row]));
  const rows = fresh.map((row) => {
    const known = before.get(row.id);
    return known && isDeepEqual(known, row) ? known : row;
  });
  return rows.length === shown.length && rows.every((row, i) => row === shown[i]) ? shown : rows;
}

function isDeepEqual(a: unknown, b: unknown): boolean {
  if (Object.is(a, b)) return true;
  if (typeof a !== "object" || typeof b !== "object" || a === null || b === null) return false;
  const keys = Object.keys(a);
  return (
    keys.length === Object.keys(b).length &&
    keys.every((key) => isDeepEqual(a[key as keyof typeof a], b[key as keyof typeof b]))
  );
}
