import { indexOfUnquoted } from "../../../core/indexOfUnquoted";
import { runInTurns } from "../../../core/turns";

/** An element, identified only by its local name in lower case. */
export interface XmlNode {
  name: string;
  children: XmlNode[];
  /** The text directly inside the element. */
  text: string;
}

const ENTITIES = new Map([
  ["lt", "<"],
  ["gt", ">"],
  ["amp", "&"],
  ["quot", '"'],
  ["apos", "'"],
]);
const LAST_CHARACTER = 0x10ffff;
/**
 * Enough for about a hundred thousand cards. An element takes far more memory than the four characters needed
 * to write it.
 */
const ELEMENTS_MAX = 1_000_000;

/** Parses a WebDAV response. Malformed text also gives a tree; a long response takes several turns, and an oversized one fails. */
export function parseXml(source: string): Promise<XmlNode> {
  return runInTurns(readNodes(source));
}

function* readNodes(source: string): Generator<void, XmlNode> {
  const openNodes = new OpenNodes();
  for (let at = 0; at < source.length; ) {
    const tag = source.indexOf("<", at);
    if (tag !== at) openNodes.last.text += decodeEntities(source.slice(at, tag < 0 ? source.length : tag));
    if (tag < 0) break;
    at = readMarkup(source, tag, openNodes);
    yield;
  }
  return openNodes.root;
}

/** Returns the position after the markup. */
function readMarkup(source: string, at: number, openNodes: OpenNodes): number {
  const skipTo = (mark: string, from: number) => {
    const found = source.indexOf(mark, from);
    return found < 0
      ? { end: source.length, next: source.length }
      : { end: found, next: found + mark.length };
  };
  if (source.startsWith("<!--", at)) return skipTo("-->", at + 4).next;
  if (source.startsWith("<![CDATA[", at)) {
    const { end, next } = skipTo("]]>", at + 9);
    openNodes.last.text += source.slice(at + 9, end);
    return next;
  }
  if (source[at + 1] === "?" || source[at + 1] === "!") return skipTo(">", at).next;

  const close = indexOfUnquoted(source, ">", at + 1, "\"'");
  const end = close < 0 ? source.length : close;
  const tag = source.slice(at + 1, end);
  if (tag.startsWith("/")) openNodes.close(localName(tag.slice(1).trim()));
  else openNodes.add(localName(/^[^\s/>]*/.exec(tag)![0]), !tag.endsWith("/"));
  return end + 1;
}

class OpenNodes {
  readonly root: XmlNode = { name: "#document", children: [], text: "" };
  private readonly stack = [this.root];
  private total = 0;
  /** The number of open elements per name, so that a stray end tag needs no search of the whole stack. */
  private readonly counts = new Map<string, number>();

  get last(): XmlNode {
    return this.stack.at(-1)!;
  }

  add(name: string, staysOpen: boolean): void {
    if (++this.total > ELEMENTS_MAX) throw new Error("CardDAV: too many elements");
    const node: XmlNode = { name, children: [], text: "" };
    this.last.children.push(node);
    if (!staysOpen) return;
    this.stack.push(node);
    this.changeCount(name, 1);
  }

  /** Closes the nearest element of that name, with everything inside it. */
  close(name: string): void {
    if (!this.counts.get(name)) return;
    for (let closed = ""; closed !== name; ) {
      closed = this.stack.pop()!.name;
      this.changeCount(closed, -1);
    }
  }

  private changeCount(name: string, change: number): void {
    this.counts.set(name, (this.counts.get(name) ?? 0) + change);
  }
}

export const localName = (name: string): string => name.slice(name.indexOf(":") + 1).toLowerCase();

export function decodeEntities(text: string): string {
  return text.replace(/&(?:#x([\da-f]+)|#(\d+)|([a-z]+));/gi, (written, hex, decimal, name) => {
    if (name) return ENTITIES.get(name) ?? written;
    const code = hex ? Number.parseInt(hex, 16) : Number(decimal);
    return code >= 1 && code <= LAST_CHARACTER ? String.fromCodePoint(code) : written;
  });
}

/** The first element of that name inside another. */
export function findElement(node: XmlNode | null | undefined, name: string): XmlNode | undefined {
  for (const child of node?.children ?? []) {
    const found = child.name === name ? child : findElement(child, name);
    if (found) return found;
  }
  return undefined;
}

/** Every element of that name, without those inside one that was found. */
export function findAll(node: XmlNode, name: string): XmlNode[] {
  return node.children.flatMap((child) => (child.name === name ? [child] : findAll(child, name)));
}

export const textOf = (node: XmlNode | undefined): string => node?.text.trim() ?? "";
