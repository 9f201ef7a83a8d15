import { findTagEnd } from "../../../common/html/parseHtml";

/** Where the browser stops nesting anyway; but each tag still open makes it slower to read the next one. */
const DEEPEST = 500;

const MARKUP = /<!--|<(\/?)([a-z][^\s/>]*)/gi;

/** They hold nothing, or end where the next of their kind begins. */
const NEVER_DEEP = new Set(
  `a area br button col colgroup dd dt h1 h2 h3 h4 h5 h6 hr img input li link meta nobr option p source tbody td
   tfoot th thead tr wbr`.split(/\s+/),
);

/** Takes out the tags that lie too deep in others, and keeps what stands in them. */
export function limitNesting(html: string): string {
  const open = new Map<string, number>();
  const kept: string[] = [];
  let depth = 0;
  let from = 0;
  MARKUP.lastIndex = 0;
  for (let found = MARKUP.exec(html); found; found = MARKUP.exec(html)) {
    const [start, closing, tag] = found;
    const last = tag ? findTagEnd(html, MARKUP.lastIndex) : html.indexOf("-->", found.index + start.length);
    if (last < 0) break;
    MARKUP.lastIndex = last + 1;
    const name = tag?.toLowerCase();
    if (!name || NEVER_DEEP.has(name)) continue;

    const alike = open.get(name) ?? 0;
    if (closing && alike === 0) continue;
    if (depth + (closing ? 0 : 1) > DEEPEST) {
      kept.push(html.slice(from, found.index));
      from = last + 1;
    }
    open.set(name, alike + (closing ? -1 : 1));
    depth += closing ? -1 : 1;
  }
  return kept.join("") + html.slice(from);
}
