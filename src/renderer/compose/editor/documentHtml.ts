import { getTextBetween, getTextSerializersFromSchema } from "@tiptap/core";
import { DOMParser, DOMSerializer, type Node } from "@tiptap/pm/model";
import { resolveDirections } from "../directions";
import { preserveSpaces } from "../preserveSpaces";
import { readHtml } from "./readHtml";
import { SCHEMA } from "./schema";

export interface HtmlAndText {
  html: string;
  text: string;
}

/** Blocks are immutable, so a keystroke serialises only its own paragraph again, however long the mail is. */
const contentCache = new WeakMap<Node, HtmlAndText>();
const serializer = DOMSerializer.fromSchema(SCHEMA);
/** A document without a window loads nothing, so serialising a picture doesn't fetch it. */
const inertDocument = document.implementation.createHTMLDocument();

/** Makes elements without a style object. The serialiser would use it, and it rewrites colours and quotes. */
const elementFactory = {
  createElement: (name: string) =>
    Object.defineProperty(inertDocument.createElement(name), "style", { value: null }),
  createTextNode: (text: string) => inertDocument.createTextNode(text),
  createDocumentFragment: () => inertDocument.createDocumentFragment(),
} as unknown as Document;

export function blockContent(block: Node): HtmlAndText {
  const known = contentCache.get(block);
  if (known) return known;
  const holder = inertDocument.createElement("div");
  holder.append(serializer.serializeNode(block, { document: elementFactory }));
  resolveDirections(holder);
  preserveSpaces(holder);
  const textSerializers = getTextSerializersFromSchema(SCHEMA);
  const serializeText = textSerializers[block.type.name];
  const result = {
    html: holder.innerHTML,
    text: serializeText
      ? serializeText({ node: block, pos: 0, parent: block, index: 0, range: { from: 0, to: 0 } })
      : getTextBetween(block, { from: 0, to: block.content.size }, { textSerializers }),
  };
  contentCache.set(block, result);
  return result;
}

export function documentContent(document: Node): HtmlAndText {
  const blocks = document.children.map(blockContent);
  return {
    html: blocks.map(({ html }) => html).join(""),
    text: blocks.map(({ text }) => text).join("\n\n"),
  };
}

export const parseDocument = (html: string): Node => DOMParser.fromSchema(SCHEMA).parse(readHtml(html));
