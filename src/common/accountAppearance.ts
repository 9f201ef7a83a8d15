/** The appearance of an account in lists: its colour and its short name. */

export const ACCOUNT_COLORS = [
  "#7A5AE0",
  "#2F7FC1",
  "#0E8C8A",
  "#2F8F57",
  "#C27A1A",
  "#D14B7E",
  "#C0654A",
  "#7A7F8C",
] as const;

/** The first colour that no account has yet; once all are taken they are reused. */
export function nextAccountColor(used: readonly string[]): string {
  const taken = new Set(used.map((color) => color.toUpperCase()));
  const free = ACCOUNT_COLORS.find((color) => !taken.has(color));
  return free ?? ACCOUNT_COLORS[used.length % ACCOUNT_COLORS.length]!;
}

/** In characters as a person counts them, not in UTF-16 units. */
export const ACCOUNT_SHORT_NAME_MAX = 20;

export function cleanShortName(text: string | null | undefined): string {
  const name = (text ?? "").replace(/\s+/g, " ").trim();
  return Array.from(name).slice(0, ACCOUNT_SHORT_NAME_MAX).join("").trim();
}
