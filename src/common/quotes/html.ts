/**
 * Reads mail HTML as a reader sees it, without building a tree: a flat list of elements and a stream of
 * tokens, all with their offsets in the source, so that the source can be cut where the text says so.
 */

export const T = { Text: 0, Open: 1, Close: 2 } as const;

export interface HtmlElement {
  name: string;
  /** Offset of the "<" of the start tag. */
  start: number;
  openEnd: number;
  closeStart: number;
  end: number;
  /** Index of the enclosing element, -1 at top level. */
  parent: number;
  attrStart: number;
  attrEnd: number;
  hidden: boolean;
}

interface HtmlToken {
  t: (typeof T)[keyof typeof T];
  start: number;
  end: number;
  /** The element; for text the innermost one around it, -1 at top level. */
  el: number;
  visible: boolean;
}

export interface HtmlDoc {
  src: string;
  els: HtmlElement[];
  toks: HtmlToken[];
  /** Entry k is the number of visible tokens among the first k. */
  visCount: Int32Array;
}

export interface HtmlLine {
  text: string;
  /** Offset of the line's first readable text, -1 when it has none. */
  start: number;
  end: number;
  tok: number;
}

const words = (list: string) => new Set(list.split(" "));

const VOID = words("area base br col embed hr img input link meta param source track wbr keygen");
const RAW_TEXT = words("script style textarea title xmp noembed noframes iframe noscript");
const HIDDEN_ELEMENTS = words(
  "head script style title template noscript noembed noframes iframe xmp textarea",
);
const CLOSES_P = words(
  "address article aside blockquote center div dl fieldset figure footer form h1 h2 h3 h4 h5 h6 header hr main menu nav ol p pre section table ul",
);
export const BLOCK = words(
  "address article aside blockquote body br center dd details dialog dir div dl dt fieldset figcaption figure footer form h1 h2 h3 h4 h5 h6 header hr html li main menu nav ol p pre section summary table tbody td tfoot th thead tr ul caption",
);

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

function isSpace(code: number): boolean {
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

function isLetter(code: number): boolean {
  const lower = code | 32;
  return lower >= 97 && lower <= 122;
}

function isNameChar(code: number): boolean {
  return isLetter(code) || (code >= 48 && code <= 58) || code === 45 || code === 95;
}

/** Whether a stretch of HTML source holds anything a reader would see. */
export function hasReadableText(s: string, from = 0, to = s.length): boolean {
  let at = from;
  while (at < to) {
    const code = s.charCodeAt(at);
    if (code === 38) {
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

export function decodeQuoteEntities(s: string): string {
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

const endTagSearch = new Map<string, RegExp>();

function findRawTextEnd(src: string, name: string, from: number): number {
  let search = endTagSearch.get(name);
  if (!search) {
    search = new RegExp(`</${name}(?=[\\s/>]|$)`, "gi");
    endTagSearch.set(name, search);
  }
  search.lastIndex = from;
  return search.exec(src)?.index ?? src.length;
}

/** Offset of the ">" that ends a start tag; a quoted attribute value may hold others. -1 when it never ends. */
export function findTagEnd(src: string, from: number): number {
  let at = from;
  while (at < src.length) {
    const code = src.charCodeAt(at++);
    if (code === 62) return at - 1;
    if (code !== 61) continue;
    while (isSpace(src.charCodeAt(at))) at++;
    const quote = src[at];
    if (quote !== '"' && quote !== "'") continue;
    const close = src.indexOf(quote, at + 1);
    if (close < 0) return -1;
    at = close + 1;
  }
  return -1;
}

class HtmlReader {
  private readonly els: HtmlElement[] = [];
  private readonly toks: HtmlToken[] = [];
  private readonly open: number[] = [];
  private readonly openByName = new Map<string, number>();

  constructor(private readonly src: string) {}

  read(): HtmlDoc {
    const { src } = this;
    let at = 0;
    while (at < src.length) {
      const tag = src.indexOf("<", at);
      this.text(at, tag < 0 ? src.length : tag);
      if (tag < 0) break;
      at = this.markup(tag);
    }
    while (this.open.length > 0) this.close(src.length, src.length);
    return { src, els: this.els, toks: this.toks, visCount: countVisible(this.toks) };
  }

  /** Reads what begins with the "<" at `at` and answers where to go on. */
  private markup(at: number): number {
    const { src } = this;
    const next = src.charCodeAt(at + 1);
    if (src.startsWith("<!--", at)) return after(src.indexOf("-->", at + 4), 3, src);
    if (next === 33 || next === 63) return after(src.indexOf(">", at), 1, src);
    if (next === 47) return this.endTag(at);
    if (isLetter(next)) return this.startTag(at);
    this.text(at, at + 1);
    return at + 1;
  }

  private text(start: number, end: number): void {
    if (end <= start) return;
    const el = this.top();
    const visible = !this.els[el]?.hidden && hasReadableText(this.src, start, end);
    this.toks.push({ t: T.Text, start, end, el, visible });
  }

  private nameAt(at: number): string {
    let end = at;
    while (isNameChar(this.src.charCodeAt(end))) end++;
    return this.src.slice(at, end).toLowerCase();
  }

  private endTag(start: number): number {
    const name = this.nameAt(start + 2);
    const end = after(this.src.indexOf(">", start + 2 + name.length), 1, this.src);
    if (!this.openByName.get(name)) return end;
    while (this.els[this.top()]?.name !== name) this.close(start, start);
    this.toks.push({ t: T.Close, start, end, el: this.top(), visible: false });
    this.close(start, end);
    return end;
  }

  private startTag(start: number): number {
    const { src } = this;
    const name = this.nameAt(start + 1);
    const attrStart = start + 1 + name.length;
    const tagEnd = findTagEnd(src, attrStart);
    const openEnd = tagEnd < 0 ? src.length : tagEnd + 1;
    const attrEnd = tagEnd < 0 ? src.length : tagEnd;

    const above = this.els[this.top()]?.name;
    if ((above === "p" && CLOSES_P.has(name)) || (above === "li" && name === "li")) this.close(start, start);

    const parent = this.top();
    const inHidden = this.els[parent]?.hidden ?? false;
    const hidden = inHidden || HIDDEN_ELEMENTS.has(name);
    const el = this.els.length;
    this.els.push({
      name,
      start,
      openEnd,
      closeStart: openEnd,
      end: openEnd,
      parent,
      attrStart,
      attrEnd,
      hidden,
    });
    this.toks.push({ t: T.Open, start, end: openEnd, el, visible: name === "img" && !inHidden });
    if (VOID.has(name) || (tagEnd > 0 && src[tagEnd - 1] === "/")) return openEnd;

    this.open.push(el);
    this.openByName.set(name, (this.openByName.get(name) ?? 0) + 1);
    if (!RAW_TEXT.has(name)) return openEnd;
    const rawEnd = findRawTextEnd(src, name, openEnd);
    this.text(openEnd, rawEnd);
    return rawEnd;
  }

  private top(): number {
    return this.open[this.open.length - 1] ?? -1;
  }

  private close(closeStart: number, end: number): void {
    const el = this.els[this.open.pop() ?? -1];
    if (!el) return;
    el.closeStart = closeStart;
    el.end = end;
    this.openByName.set(el.name, (this.openByName.get(el.name) ?? 1) - 1);
  }
}

function after(found: number, length: number, src: string): number {
  return found < 0 ? src.length : found + length;
}

function countVisible(toks: HtmlToken[]): Int32Array {
  const counts = new Int32Array(toks.length + 1);
  let seen = 0;
  for (let i = 0; i < toks.length; i++) {
    if (toks[i]?.visible) seen++;
    counts[i + 1] = seen;
  }
  return counts;
}

/** Never fails: truncated or hostile markup still gives a document. */
export function parseHtml(src: string): HtmlDoc {
  return new HtmlReader(src).read();
}

function firstFrom(list: readonly { start: number }[], pos: number): number {
  let low = 0;
  let high = list.length;
  while (low < high) {
    const middle = (low + high) >> 1;
    if ((list[middle]?.start ?? 0) < pos) low = middle + 1;
    else high = middle;
  }
  return low;
}

/** Index of the first token that starts at or after `pos`. */
function tokAt(doc: HtmlDoc, pos: number): number {
  return firstFrom(doc.toks, pos);
}

/** Index of the first element that starts at or after `pos`. */
export function elAt(doc: HtmlDoc, pos: number): number {
  return firstFrom(doc.els, pos);
}

/** Whether anything visible starts in [a, b). */
export function hasVisible(doc: HtmlDoc, a: number, b: number): boolean {
  if (b <= a) return false;
  return (doc.visCount[tokAt(doc, b)] ?? 0) > (doc.visCount[tokAt(doc, a)] ?? 0);
}

/** The visible text of [a, b), one line for each stretch between block elements. */
export function htmlLines(
  doc: HtmlDoc,
  a: number,
  b: number,
  maxChars = Number.POSITIVE_INFINITY,
): HtmlLine[] {
  const lines: HtmlLine[] = [];
  let line: HtmlLine = { text: "", start: -1, end: -1, tok: -1 };
  const endLine = () => {
    line.text = line.text.replace(/[ \t\u00a0]{2,}|[\t\u00a0]/g, " ").trim();
    if (line.text) lines.push(line);
    line = { text: "", start: -1, end: -1, tok: -1 };
  };

  let chars = 0;
  for (let i = tokAt(doc, a); i < doc.toks.length; i++) {
    const tok = doc.toks[i];
    if (!tok || tok.start >= b) break;
    const el = doc.els[tok.el];
    if (tok.t !== T.Text) {
      if (el && BLOCK.has(el.name)) endLine();
      continue;
    }
    if (el?.hidden) continue;
    const text = decodeQuoteEntities(doc.src.slice(tok.start, Math.min(tok.end, b))).replace(/[\r\n]+/g, " ");
    line.text += text;
    if (tok.visible) {
      if (line.start < 0) {
        line.start = tok.start;
        line.tok = i;
      }
      line.end = tok.end;
    }
    chars += text.length;
    if (chars > maxChars) break;
  }
  endLine();
  return lines;
}

export function htmlText(doc: HtmlDoc, a: number, b: number, maxChars = 400_000): string {
  return htmlLines(doc, a, b, maxChars)
    .map((line) => line.text)
    .join("\n");
}

/** The attributes of an element by lower-case name; values stay as written. */
export function attrs(doc: HtmlDoc, el: number): Map<string, string> {
  const found = new Map<string, string>();
  const element = doc.els[el];
  if (!element) return found;
  const text = doc.src.slice(element.attrStart, element.attrEnd);
  let at = 0;
  const skipSpace = () => {
    while (isSpace(text.charCodeAt(at))) at++;
  };
  const skipTo = (stop: (code: number) => boolean) => {
    const start = at;
    while (at < text.length && !stop(text.charCodeAt(at))) at++;
    return text.slice(start, at);
  };
  while (at < text.length) {
    const name = skipTo((code) => isSpace(code) || code === 61 || code === 47).toLowerCase();
    if (!name) {
      at++;
      continue;
    }
    skipSpace();
    let value = "";
    if (text[at] === "=") {
      at++;
      skipSpace();
      const quote = text.charCodeAt(at);
      if (quote === 34 || quote === 39) {
        at++;
        value = skipTo((code) => code === quote);
        at++;
      } else {
        value = skipTo(isSpace);
      }
    }
    if (!found.has(name)) found.set(name, value);
  }
  return found;
}

export function classList(attributes: Map<string, string>): string[] {
  return (attributes.get("class") ?? "")
    .toLowerCase()
    .split(/\s+/)
    .filter((name) => name);
}
