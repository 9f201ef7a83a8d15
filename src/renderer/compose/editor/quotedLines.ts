import { Extension } from "@tiptap/core";
import type { ResolvedPos } from "@tiptap/pm/model";

/** Marks a quote that the writer began. Any other came with a mail or was pasted, and is somebody else's. */
const OWN_QUOTE_MARKER = "data-nuvelo-own-quote";

/** Counts the quotes of other people around a position. Where there are none, the words are the writer's. */
export function quoteDepth($position: ResolvedPos): number {
  let count = 0;
  for (let depth = $position.depth; depth > 0; depth--) {
    if ($position.node(depth).attrs.isOthers) count++;
  }
  return count;
}

/** Tells the words of other people from the writer's own. */
export const QuotedLines = Extension.create({
  name: "quotedLines",

  addGlobalAttributes: () => [
    {
      types: ["blockquote"],
      attributes: {
        isOthers: {
          default: false,
          parseHTML: (quote) => quote.matches(`:not([${OWN_QUOTE_MARKER}]), blockquote *`),
          renderHTML: ({ isOthers }) => (isOthers ? {} : { [OWN_QUOTE_MARKER]: "" }),
        },
      },
    },
  ],
});
