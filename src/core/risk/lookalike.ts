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

const NAME_MIN = 6;

/** Whether one letter was replaced, added or left out. Shorter names are often that similar by chance. */
export function isOneLetterOff(a: string, b: string): boolean {
  if (a === b || Math.min(a.length, b.length) < NAME_MIN) return false;
  let at = 0;
  while (a[at] === b[at]) at++;
  const [restA, restB] = [a.slice(at), b.slice(at)];
  return restA.slice(1) === restB.slice(1) || restA.slice(1) === restB || restA === restB.slice(1);
}
