/**
 * Reads mail HTML as a reader sees it, without building a tree: a flat list of elements and a stream of
 * tokens, all with their offsets in the source, so that the source can be cut at positions found in the text.
 */

import { hasReadableText, isSpace } from "./readableText";

/** The kinds of tokens. */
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

const EXCLAMATION = "!".charCodeAt(0);
const QUOTE = '"'.charCodeAt(0);
const APOSTROPHE = "'".charCodeAt(0);
const SLASH = "/".charCodeAt(0);
const EQUALS = "=".charCodeAt(0);
const GREATER = ">".charCodeAt(0);
const QUESTION = "?".charCodeAt(0);

const words = (list: string) => new Set(list.split(" "));

const VOID = words("area base br col embed hr img input link meta param source track wbr keygen");
const RAW_TEXT = words("script style textarea title xmp noembed noframes iframe noscript");
const HIDDEN_ELEMENTS = words(
  "head script style title template noscript noembed noframes iframe xmp textarea",
);
const CLOSES_P = words(
  "address article aside blockquote center div dl fieldset figure footer form h1 h2 h3 h4 h5 h6 header hr main menu nav ol p pre section table ul",
);
function isLetter(code: number): boolean {
  const lower = code | 32;
  return lower >= 97 && lower <= 122;
}

function isNameChar(code: number): boolean {
  return isLetter(code) || (code >= 48 && code <= 58) || code === 45 || code === 95;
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
    if (code === GREATER) return at - 1;
    if (code !== EQUALS) continue;
    while (isSpace(src.charCodeAt(at))) at++;
    const quote = src[at];
    if (quote !== '"' && quote !== "'") continue;
    const close = src.indexOf(quote, at + 1);
    if (close < 0) return -1;
    at = close + 1;
  }
  return -1;
}

/** Changes every start tag of that name, and nothing else. */
export function mapStartTags(src: string, name: string, change: (tag: string) => string): string {
  const opening = new RegExp(`<${name}(?=[\\s/])`, "gi");
  const pieces: string[] = [];
  let at = 0;
  for (let found = opening.exec(src); found; found = opening.exec(src)) {
    const end = findTagEnd(src, found.index);
    if (end < 0) break;
    pieces.push(src.slice(at, found.index), change(src.slice(found.index, end + 1)));
    at = end + 1;
    opening.lastIndex = at;
  }
  pieces.push(src.slice(at));
  return pieces.join("");
}

class HtmlReader {
  private readonly els: HtmlElement[] = [];
  private readonly toks: HtmlToken[] = [];
  private readonly openElements: number[] = [];
  private readonly openByName = new Map<string, number>();

  constructor(private readonly src: string) {}

  read(): HtmlDoc {
    const { src } = this;
    let at = 0;
    while (at < src.length) {
      const tag = src.indexOf("<", at);
      this.readText(at, tag < 0 ? src.length : tag);
      if (tag < 0) break;
      at = this.readMarkup(tag);
    }
    while (this.openElements.length > 0) this.close(src.length, src.length);
    return { src, els: this.els, toks: this.toks, visCount: countVisible(this.toks) };
  }

  /** Reads the markup that begins with the "<" at `at` and returns the offset after it. */
  private readMarkup(at: number): number {
    const { src } = this;
    const next = src.charCodeAt(at + 1);
    if (src.startsWith("<!--", at)) return endOfMatch(src.indexOf("-->", at + 4), 3, src);
    if (next === EXCLAMATION || next === QUESTION) return endOfMatch(src.indexOf(">", at), 1, src);
    if (next === SLASH) return this.readEndTag(at);
    if (isLetter(next)) return this.readStartTag(at);
    this.readText(at, at + 1);
    return at + 1;
  }

  private readText(start: number, end: number): void {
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

  private readEndTag(start: number): number {
    const name = this.nameAt(start + 2);
    const end = endOfMatch(this.src.indexOf(">", start + 2 + name.length), 1, this.src);
    if (!this.openByName.get(name)) return end;
    while (this.els[this.top()]?.name !== name) this.close(start, start);
    this.toks.push({ t: T.Close, start, end, el: this.top(), visible: false });
    this.close(start, end);
    return end;
  }

  private readStartTag(start: number): number {
    const { src } = this;
    const name = this.nameAt(start + 1);
    const attrStart = start + 1 + name.length;
    const tagEnd = findTagEnd(src, attrStart);
    const openEnd = tagEnd < 0 ? src.length : tagEnd + 1;
    const attrEnd = tagEnd < 0 ? src.length : tagEnd;

    const parentName = this.els[this.top()]?.name;
    if ((parentName === "p" && CLOSES_P.has(name)) || (parentName === "li" && name === "li"))
      this.close(start, start);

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

    this.openElements.push(el);
    this.openByName.set(name, (this.openByName.get(name) ?? 0) + 1);
    if (!RAW_TEXT.has(name)) return openEnd;
    const rawEnd = findRawTextEnd(src, name, openEnd);
    this.readText(openEnd, rawEnd);
    return rawEnd;
  }

  private top(): number {
    return this.openElements[this.openElements.length - 1] ?? -1;
  }

  private close(closeStart: number, end: number): void {
    const el = this.els[this.openElements.pop() ?? -1];
    if (!el) return;
    el.closeStart = closeStart;
    el.end = end;
    this.openByName.set(el.name, (this.openByName.get(el.name) ?? 1) - 1);
  }
}

function endOfMatch(found: number, length: number, src: string): number {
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
    const name = skipTo((code) => isSpace(code) || code === EQUALS || code === SLASH).toLowerCase();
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
      if (quote === QUOTE || quote === APOSTROPHE) {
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
