import { findTagEnd } from "../../common/html/parseHtml";

/** The browser stops nesting at about this depth anyway, but each open tag still slows down its parser. */
const DEPTH_MAX = 500;

const MARKUP = /<!--|<(\/?)([a-z][^\s/>]*)/gi;

const words = (text: string) => new Set(text.split(" "));

/** Elements that are empty, or that end where the next of their kind begins. */
const NEVER_DEEP = words(
  "a area br button col colgroup dd dt h1 h2 h3 h4 h5 h6 hr img input li link meta nobr option p source wbr",
);
/** A start or end tag of these closes everything left open in the table's last cell. */
const CELLS = words("tbody td tfoot th thead tr");
/** Inside these elements, table tags have no special meaning. */
const NO_CELLS = words("math svg template");

/**
 * An empty comment that takes the place of removed tags. Without it, the text on both sides could join into markup that
 * no check of the original text has seen, such as `<` and `img`.
 */
const REMOVED = "<!>";

/** Removes tags that are nested too deeply, and keeps their content. */
export function limitNesting(html: string): string {
  const openTags: string[] = [];
  /** For each tag name, the number of removed start tags whose end tag is still to come. */
  const removedCounts = new Map<string, number>();
  const kept: string[] = [];
  let from = 0;

  const endCell = () => {
    const around = openTags.findLastIndex((name) => name === "table" || NO_CELLS.has(name));
    if (openTags[around] !== "table") return;
    openTags.length = around + 1;
    removedCounts.clear();
  };
  /** Returns true if the tag must be removed. */
  const begin = (name: string) => {
    const isTooDeep = openTags.length === DEPTH_MAX;
    if (isTooDeep) removedCounts.set(name, (removedCounts.get(name) ?? 0) + 1);
    else openTags.push(name);
    return isTooDeep;
  };
  const end = (name: string) => {
    const count = removedCounts.get(name) ?? 0;
    if (count > 0) removedCounts.set(name, count - 1);
    else if (openTags.includes(name)) openTags.splice(openTags.lastIndexOf(name), 1);
    return count > 0;
  };

  MARKUP.lastIndex = 0;
  for (let found = MARKUP.exec(html); found; found = MARKUP.exec(html)) {
    const [start, closing, tag] = found;
    const last = tag ? findTagEnd(html, MARKUP.lastIndex) : html.indexOf("-->", found.index + start.length);
    if (last < 0) break;
    MARKUP.lastIndex = last + 1;
    const name = tag?.toLowerCase();
    if (!name || NEVER_DEEP.has(name)) continue;
    if (CELLS.has(name)) endCell();
    else if (closing ? end(name) : begin(name)) {
      if (found.index > from) kept.push(html.slice(from, found.index), REMOVED);
      from = last + 1;
    }
  }
  return kept.join("") + html.slice(from);
}
