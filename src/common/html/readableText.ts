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
  bull: "\u2022",
  euro: "\u20ac",
  bdquo: "\u201e",
  oelig: "\u0153",
  lsquo: "\u2018",
  rsquo: "\u2019",
  ldquo: "\u201c",
  rdquo: "\u201d",
  zwnj: "",
  zwj: "",
  shy: "",
};

/** The names of the characters from U+00A0 to U+00FF. */
const LATIN_1 =
  "nbsp iexcl cent pound curren yen brvbar sect uml copy ordf laquo not shy reg macr deg plusmn sup2 sup3 acute micro para middot cedil sup1 ordm raquo frac14 frac12 frac34 iquest Agrave Aacute Acirc Atilde Auml Aring AElig Ccedil Egrave Eacute Ecirc Euml Igrave Iacute Icirc Iuml ETH Ntilde Ograve Oacute Ocirc Otilde Ouml times Oslash Ugrave Uacute Ucirc Uuml Yacute THORN szlig agrave aacute acirc atilde auml aring aelig ccedil egrave eacute ecirc euml igrave iacute icirc iuml eth ntilde ograve oacute ocirc otilde ouml divide oslash ugrave uacute ucirc uuml yacute thorn yuml".split(
    " ",
  );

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
      const latin = LATIN_1.indexOf(name);
      if (name) return NAMED[name.toLowerCase()] ?? (latin < 0 ? all : String.fromCharCode(0xa0 + latin));
      const code = hex ? Number.parseInt(hex, 16) : Number.parseInt(decimal, 10);
      if (code < 1 || code > 0x10ffff) return all;
      return code === 160 ? " " : String.fromCodePoint(code);
    },
  );
}
