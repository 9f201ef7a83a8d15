import { domainToUnicode } from "node:url";
import { memo } from "../memo";

/** Letters of other scripts that read like Latin ones. */
const CONFUSABLE = new Map(
  Object.entries({
    a: "аαáàâäãå",
    b: "вβ",
    c: "сç",
    d: "ԁ",
    e: "еёεéèêëҽᴇ",
    g: "ɡ",
    h: "нһ",
    i: "іїιíìîïı",
    j: "ј",
    k: "кκ",
    l: "ӏłʟǀ|",
    m: "м",
    n: "ηñոռɴ",
    o: "оοóòôöõօᴏ๐",
    p: "рρ",
    q: "ԛ",
    s: "ѕ",
    t: "тτ",
    u: "υúùûüսᴜʋ",
    v: "νѵᴠ",
    w: "ԝω",
    x: "хχ",
    y: "у",
  }).flatMap(([letter, lookalikes]) => [...lookalikes].map((lookalike) => [lookalike, letter] as const)),
);

/** No real domain has a longer label, and decoding one would be slow. */
const LABEL_MAX = 63;

/** Decodes "xn--" labels to Unicode; a label that cannot be decoded stays as it is. */
export function toUnicodeHost(host: string): string {
  const decode = (label: string) =>
    label.startsWith("xn--") && label.length <= LABEL_MAX ? domainToUnicode(label) || label : label;
  return host.toLowerCase().split(".").map(decode).join(".");
}

/** Replaces each lower-case letter or digit with the Latin letter that it looks like; "i" counts as "l". */
export const readAsLatin = (text: string): string =>
  Array.from(text, (char) => CONFUSABLE.get(char) ?? char)
    .join("")
    .replaceAll("0", "o")
    .replace(/[1i]/g, "l");

/** Two hosts with the same skeleton read alike. */
export const skeleton = memo((host) =>
  readAsLatin(toUnicodeHost(host)).replaceAll("rn", "m").replaceAll("vv", "w").replaceAll("cl", "d"),
);

export function hasNonAscii(host: string): boolean {
  return /[^\u0000-\u007f]/.test(toUnicodeHost(host));
}

/** How many letters differ; counting stops as soon as the number exceeds `cap`. */
export function editDistance(a: string, b: string, cap = 2): number {
  if (Math.abs(a.length - b.length) > cap) return cap + 1;
  const [left, right] = differingParts(a, b);
  const longest = Math.max(left.length, right.length);
  if (longest <= 1) return longest;
  if (cap <= 1) return cap + 1;

  let row = Array.from({ length: right.length + 1 }, (_, i) => i);
  for (let i = 1; i <= left.length; i++) {
    const next = [i];
    for (let j = 1; j <= right.length; j++) {
      const substituted = (row[j - 1] ?? 0) + (left[i - 1] === right[j - 1] ? 0 : 1);
      next.push(Math.min(substituted, (row[j] ?? 0) + 1, (next[j - 1] ?? 0) + 1));
    }
    if (next.every((distance) => distance > cap)) return cap + 1;
    row = next;
  }
  return row[right.length] ?? 0;
}

/** Strips the common prefix and suffix from two texts. */
function differingParts(a: string, b: string): [string, string] {
  const shorter = Math.min(a.length, b.length);
  let start = 0;
  while (start < shorter && a.charCodeAt(start) === b.charCodeAt(start)) start++;
  let end = 0;
  while (end < shorter - start && a.charCodeAt(a.length - 1 - end) === b.charCodeAt(b.length - 1 - end))
    end++;
  return [a.slice(start, a.length - end), b.slice(start, b.length - end)];
}
