const NAMED: Record<string, string> = {
  nbsp: " ",
  amp: "&",
  lt: "<",
  gt: ">",
  quot: '"',
  apos: "'",
  ndash: "\u2013",
  mdash: "\u2014",
  hellip: "\u2026",
  laquo: "\u00ab",
  raquo: "\u00bb",
  lsquo: "\u2018",
  rsquo: "\u2019",
  ldquo: "\u201c",
  rdquo: "\u201d",
  copy: "\u00a9",
  reg: "\u00ae",
  zwnj: "",
  zwj: "",
  shy: "",
};

const UNSEEN_REFERENCES = new Set(["nbsp", "#160", "#xa0", "zwnj", "zwj", "#8203", "#x200b"]);

const AMPERSAND = "&".charCodeAt(0);

/** Whether a character is white space in markup. */
export function isSpace(code: number): boolean {
  return code === 32 || (code >= 9 && code <= 13 && code !== 11);
}

function isUnseen(code: number): boolean {
  return (
    isSpace(code) ||
    code === 0xa0 ||
    code === 0x200b ||
    code === 0x200c ||
    code === 0x200d ||
    code === 0xfeff ||
    code === 0x034f
  );
}

/** Whether a stretch of HTML source holds anything a reader would see. */
export function hasReadableText(s: string, from = 0, to = s.length): boolean {
  let at = from;
  while (at < to) {
    const code = s.charCodeAt(at);
    if (code === AMPERSAND) {
      const name = s.slice(at + 1, Math.min(at + 11, to));
      const length = name.indexOf(";");
      if (length < 0 || !UNSEEN_REFERENCES.has(name.slice(0, length).toLowerCase())) return true;
      at += length + 2;
    } else if (isUnseen(code)) {
      at++;
    } else {
      return true;
    }
  }
  return false;
}

/** Decodes the character references of HTML, such as "&amp;". Unknown names stay as they are. */
export function decodeCharacterReferences(s: string): string {
  if (!s.includes("&")) return s;
  return s.replace(
    /&(?:#x([0-9a-f]{1,6})|#([0-9]{1,7})|([a-z][a-z0-9]{1,9}));/gi,
    (all, hex, decimal, name) => {
      if (name) return NAMED[name.toLowerCase()] ?? all;
      const code = hex ? Number.parseInt(hex, 16) : Number.parseInt(decimal, 10);
      if (code < 1 || code > 0x10ffff) return all;
      return code === 160 ? " " : String.fromCodePoint(code);
    },
  );
}
