import { memo } from "../memo";

/** Letters of other scripts that read like Latin ones. */
const CONFUSABLE = new Map(
  Object.entries({
    a: "аαáàâäãå",
    b: "вβ",
    c: "сç",
    d: "ԁ",
    e: "еёεéèêë",
    g: "ɡ",
    h: "нһ",
    i: "іїιíìîïı",
    j: "ј",
    k: "кκ",
    l: "ӏł",
    m: "м",
    n: "ηñ",
    o: "оοóòôöõ",
    p: "рρ",
    q: "ԛ",
    s: "ѕ",
    t: "тτ",
    u: "υúùûü",
    v: "ν",
    w: "ԝω",
    x: "хχ",
    y: "у",
  }).flatMap(([letter, lookalikes]) => [...lookalikes].map((lookalike) => [lookalike, letter] as const)),
);

const BASE = 36;
const T_MIN = 1;
const T_MAX = 26;
const SKEW = 38;
const DAMP = 700;
const POSITION_MAX = 0x7fffffff;
const LABEL_MAX = 63;

function digitOf(char: string | undefined): number {
  const digit = "abcdefghijklmnopqrstuvwxyz0123456789".indexOf(char?.toLowerCase() || "?");
  if (digit < 0) throw new Error("bad punycode");
  return digit;
}

function adaptBias(delta: number, points: number, first: boolean): number {
  let rest = first ? Math.floor(delta / DAMP) : delta >> 1;
  rest += Math.floor(rest / points);
  let k = 0;
  for (; rest > ((BASE - T_MIN) * T_MAX) >> 1; k += BASE) rest = Math.floor(rest / (BASE - T_MIN));
  return k + Math.floor(((BASE - T_MIN + 1) * rest) / (rest + SKEW));
}

/** Decodes what stands after "xn--" in a label (RFC 3492). */
function decodeLabel(encoded: string): string {
  const delimiter = encoded.lastIndexOf("-");
  const output = [...encoded.slice(0, Math.max(delimiter, 0))];
  let at = delimiter > 0 ? delimiter + 1 : 0;
  let code = 128;
  let position = 0;
  let bias = 72;
  while (at < encoded.length) {
    const before = position;
    let weight = 1;
    for (let k = BASE; ; k += BASE) {
      const digit = digitOf(encoded[at++]);
      position += digit * weight;
      if (position > POSITION_MAX) throw new Error("bad punycode");
      const threshold = Math.min(Math.max(k - bias, T_MIN), T_MAX);
      if (digit < threshold) break;
      weight *= BASE - threshold;
    }
    const points = output.length + 1;
    bias = adaptBias(position - before, points, before === 0);
    code += Math.floor(position / points);
    position %= points;
    output.splice(position++, 0, String.fromCodePoint(code));
  }
  return output.join("");
}

export function toUnicodeHost(host: string): string {
  const decode = (label: string) => {
    if (!label.startsWith("xn--") || label.length > LABEL_MAX) return label;
    try {
      return decodeLabel(label.slice(4));
    } catch {
      return label;
    }
  };
  return host.toLowerCase().split(".").map(decode).join(".");
}

/** Two hosts with the same skeleton read alike. */
export const skeleton = memo((host) =>
  Array.from(toUnicodeHost(host), (char) => CONFUSABLE.get(char) ?? char)
    .join("")
    .replaceAll("0", "o")
    .replace(/[1i]/g, "l")
    .replaceAll("rn", "m")
    .replaceAll("vv", "w")
    .replaceAll("cl", "d"),
);

export function hasNonAscii(host: string): boolean {
  return /[^\u0000-\u007f]/.test(toUnicodeHost(host));
}

/** How many letters differ; counting stops as soon as they are more than `cap`. */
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

/** Two texts without what they share at both ends. */
function differingParts(a: string, b: string): [string, string] {
  const shorter = Math.min(a.length, b.length);
  let start = 0;
  while (start < shorter && a.charCodeAt(start) === b.charCodeAt(start)) start++;
  let end = 0;
  while (end < shorter - start && a.charCodeAt(a.length - 1 - end) === b.charCodeAt(b.length - 1 - end))
    end++;
  return [a.slice(start, a.length - end), b.slice(start, b.length - end)];
}
