export const AVATAR_PALETTE = [
  "#6C4BD8",
  "#3C9D63",
  "#E0892F",
  "#D8638A",
  "#3F86C4",
  "#0EA5A4",
  "#B4532A",
  "#C2569B",
] as const;

export function avatarKey(email: string): string {
  return email.trim().toLowerCase();
}

/** 32-bit FNV-1a with a seeded start and a final mix, so that one address gives many independent choices. */
export function avatarHash(text: string, seed = 0): number {
  let hash = 2166136261 ^ seed;
  for (let i = 0; i < text.length; i++) hash = Math.imul(hash ^ text.charCodeAt(i), 16777619);
  hash ^= hash >>> 15;
  hash = Math.imul(hash, 2246822507);
  return (hash ^ (hash >>> 13)) >>> 0;
}

/** A number from 0 to `n` - 1. */
export function pickIndex(key: string, seed: number, n: number): number {
  return avatarHash(key, seed) % n;
}

/** Two different colours. */
export function pickTwoColours(key: string, seed: number): [string, string] {
  const hash = avatarHash(key, seed);
  const first = hash % 8;
  const second = Math.floor(hash / 8) % 7;
  return [AVATAR_PALETTE[first]!, AVATAR_PALETTE[second >= first ? second + 1 : second]!];
}

/** The background of an avatar in the "pattern" style. */
export function avatarFill(email: string): string {
  return AVATAR_PALETTE[avatarHash(avatarKey(email), 7) % 8]!;
}

/** Rows of cells that are on or off; each row is symmetrical. The hash has enough bits for 32 cells in the left half. */
export function avatarGrid(key: string, width: number, height: number, seed: number): boolean[][] {
  const half = Math.ceil(width / 2);
  const bits = avatarHash(key, seed);
  const isOn = (x: number, y: number) => ((bits >>> (y * half + Math.min(x, width - 1 - x))) & 1) === 1;
  return Array.from({ length: height }, (_, y) => Array.from({ length: width }, (_, x) => isOn(x, y)));
}
