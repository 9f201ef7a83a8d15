import type { Node } from "@tiptap/pm/model";
import { isQuoted } from "../../../common/quotes/historyInText";
import { headingAt } from "../../../common/quotes/lines";
import { isBreak } from "./quotedLines";

/** More than any heading has. */
const LINES_MAX = 20;

const holdsQuote = (block: Node): boolean => block.attrs.isOthers || block.children.some(holdsQuote);

const linesOf = (block: Node): string[] =>
  holdsQuote(block)
    ? [">"]
    : block.textBetween(0, block.content.size, "\n", (leaf) => (isBreak(leaf) ? "\n" : "")).split("\n");

/** The blocks of a letter that its writer wrote, without the mail that it quotes and the lines that introduce that. */
export function ownBlocks({ children: blocks }: Node): Node[] {
  let own: Node[] = [];
  /** The text from the current block on. */
  let lines: string[] = [];
  let isAboveQuote = false;
  for (const block of blocks.toReversed()) {
    lines = [...linesOf(block), ...lines].slice(0, LINES_MAX);
    const heading = headingAt(lines, 0);
    if (isQuoted(lines[0]) || (heading && isAboveQuote)) isAboveQuote = true;
    // Some programs don't mark the mail below its heading.
    else if (heading && heading.kind !== "attr") own = [];
    else {
      own.push(block);
      isAboveQuote &&= !block.textContent.trim();
    }
  }
  return own.reverse();
}
