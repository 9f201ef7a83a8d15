/** Converts values to and from columns. A damaged or empty JSON column reads as its fallback. */

export type Row = Record<string, unknown>;

export const json = (value: unknown): string => JSON.stringify(value ?? null);

export function parse<T>(column: unknown, fallback: T): T {
  if (typeof column !== "string" || column === "") return fallback;
  try {
    return JSON.parse(column) as T;
  } catch {
    return fallback;
  }
}

export const bool = (column: unknown): boolean => column === 1 || column === true;

export const boolToInt = (value: boolean | null | undefined): 0 | 1 => (value ? 1 : 0);

export const str = (column: unknown): string => (typeof column === "string" ? column : String(column ?? ""));

export const num = (column: unknown): number => (typeof column === "number" ? column : Number(column ?? 0));

export const nullableStr = (column: unknown): string | null =>
  column === null || column === undefined ? null : String(column);
