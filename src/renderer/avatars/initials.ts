import { type Address, displayName } from "../format/addresses";

const CLASSIC_COLORS = [
  "#6C4BD8",
  "#3C9D63",
  "#E0892F",
  "#D8638A",
  "#3F86C4",
  "#0EA5A4",
  "#8B6CEF",
  "#C2569B",
] as const;

/** One or two capital letters for an avatar. */
export function initials(address: Address | null | undefined): string {
  if (!address) return "?";
  const [first, second] = displayName(address)
    .replace(/@.*$/s, "")
    .split(/[\s._-]+/)
    .filter(Boolean);
  const letter = (word: string | undefined) => (word ? String.fromCodePoint(word.codePointAt(0)!) : "");
  return `${letter(first) || "?"}${letter(second)}`.toUpperCase();
}

/** The background of the avatars that are just letters on a plain colour. */
export function avatarColor(seed: string): string {
  let hash = 0;
  for (const char of seed) hash = (Math.imul(hash, 31) + char.charCodeAt(0)) >>> 0;
  return CLASSIC_COLORS[hash % CLASSIC_COLORS.length]!;
}
