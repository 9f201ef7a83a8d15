import { Extension, Node as TiptapNode } from "@tiptap/core";
import type { Node, NodeType, ResolvedPos } from "@tiptap/pm/model";
import type { Transaction } from "@tiptap/pm/state";

const INDENT_PX = 40;
const INDENT_MAX = 8;
const TEXT_BLOCKS = ["paragraph", "heading"];
const DIRECTED_BLOCKS = [...TEXT_BLOCKS, "blockquote", "bulletList", "orderedList"];

declare module "@tiptap/core" {
  interface Commands<ReturnType> {
    paragraphs: {
      indent: () => ReturnType;
      outdent: () => ReturnType;
      /** "rtl", or "ltr" or null for the ordinary direction. */
      setTextDirection: (direction: "rtl" | "ltr" | null) => ReturnType;
      /** Clears marks, alignment, indentation and direction in one step. */
      clearFormatting: () => ReturnType;
    };
  }
}

/** Sets an attribute on each selected node for which `change` returns a new value; false if none changed. */
function changeNodes(
  tr: Transaction,
  types: readonly string[],
  attribute: string,
  change: (node: Node, position: number) => unknown,
): boolean {
  const { from, to } = tr.selection;
  const before = tr.steps.length;
  tr.doc.nodesBetween(from, to, (node, position) => {
    if (!types.includes(node.type.name)) return true;
    const value = change(node, position);
    if (value !== node.attrs[attribute]) tr.setNodeAttribute(position, attribute, value);
    return !TEXT_BLOCKS.includes(node.type.name);
  });
  return tr.steps.length > before;
}

function convertHeadingsToParagraphs(tr: Transaction, paragraph: NodeType): void {
  const { from, to } = tr.selection;
  tr.doc.nodesBetween(from, to, ({ type, attrs }, position) => {
    if (type.name === "heading") tr.setNodeMarkup(position, paragraph, { ...attrs, level: undefined });
  });
}

const readIndent = (element: HTMLElement): number => {
  const margin = Number.parseFloat(element.style.marginLeft);
  return margin > 0 ? Math.min(INDENT_MAX, Math.round(margin / INDENT_PX)) : 0;
};

export const Indent = Extension.create({
  name: "indent",

  addGlobalAttributes: () => [
    {
      types: TEXT_BLOCKS,
      attributes: {
        indent: {
          default: 0,
          parseHTML: readIndent,
          renderHTML: ({ indent }) => (indent ? { style: `margin-left: ${indent * INDENT_PX}px` } : {}),
        },
      },
    },
  ],

  addCommands() {
    const step = (by: 1 | -1) => () => {
      const { editor } = this;
      return ({ commands, tr }: { commands: typeof editor.commands; tr: Transaction }) => {
        if (editor.isActive("listItem")) {
          return by > 0 ? commands.sinkListItem("listItem") : commands.liftListItem("listItem");
        }
        return changeNodes(tr, TEXT_BLOCKS, "indent", (node) =>
          Math.max(0, Math.min(INDENT_MAX, node.attrs.indent + by)),
        );
      };
    };
    return {
      indent: step(1),
      outdent: step(-1),
      clearFormatting:
        () =>
        ({ chain }) =>
          chain()
            .unsetAllMarks()
            .unsetTextAlign()
            .setTextDirection(null)
            .command(({ tr, state }) => {
              changeNodes(tr, TEXT_BLOCKS, "indent", () => 0);
              convertHeadingsToParagraphs(tr, state.schema.nodes.paragraph!);
              return true;
            })
            .run(),
    };
  },
});

/** Null for the ordinary direction. */
function directionOf(element: Element): "rtl" | "ltr" | null {
  const direction = element.closest('[dir]:not([dir="auto" i])')?.getAttribute("dir")?.toLowerCase();
  if (direction === "rtl") return "rtl";
  return direction === "ltr" && element.closest('[dir="rtl" i]') ? "ltr" : null;
}

/** The direction that a position in a letter inherits. */
export function directionAround(position: ResolvedPos): "rtl" | "ltr" | null {
  for (let depth = position.depth; depth > 0; depth--) {
    const { dir } = position.node(depth).attrs;
    if (dir) return dir;
  }
  return null;
}

const INLINE = /^(?:a|b|em|font|i|span|strong|u)$/;

function beginsWithText({ childNodes }: Element): boolean {
  const first = [...childNodes].find((node) => !(node instanceof Text) || node.data.trim() !== "");
  return first instanceof Text || (first instanceof Element && INLINE.test(first.localName));
}

/** Reads a line that a mail program wrote as a `div` with a direction, which its text would otherwise lose. */
export const DirectedLine = TiptapNode.create({
  name: "directedLine",
  parseHTML: () => [
    {
      tag: "div",
      node: "paragraph",
      getAttrs: (line) => {
        const dir = directionOf(line);
        return dir && beginsWithText(line) ? { dir } : false;
      },
    },
  ],
});

export const TextDirection = Extension.create({
  name: "writingDirection",

  addGlobalAttributes: () => [
    {
      types: [...DIRECTED_BLOCKS, "table", "tableCell", "tableHeader"],
      attributes: {
        dir: {
          default: null,
          parseHTML: directionOf,
          renderHTML: ({ dir }) => (dir ? { dir } : {}),
        },
      },
    },
  ],

  addCommands: () => ({
    setTextDirection:
      (direction) =>
      ({ tr }) => {
        changeNodes(tr, DIRECTED_BLOCKS, "dir", (_, position) => {
          if (direction === "rtl") return "rtl";
          return directionAround(tr.doc.resolve(position)) === "rtl" ? "ltr" : null;
        });
        return true;
      },
  }),
});
