/** So many tags are drawn in a moment; ten times as many hold the window for seconds. */
const MOST_TAGS = 40_000;
/** Each rule of its styles is tried on each element. */
const MOST_MATCHES = 20_000_000;

/** The beginning of a giant mail, and all of any other. */
export function shorten(html: string): string {
  const most = Math.min(MOST_TAGS, MOST_MATCHES / (1 + count(html, "{")));
  return html.slice(0, placeAfter(html, "<", most));
}

function count(text: string, mark: string): number {
  let found = 0;
  for (let at = text.indexOf(mark); at >= 0; at = text.indexOf(mark, at + 1)) found++;
  return found;
}

/** Where the first mark stands that is one too many; the end if there are fewer. */
function placeAfter(text: string, mark: string, most: number): number {
  let at = text.indexOf(mark);
  for (let found = 1; at >= 0 && found <= most; found++) at = text.indexOf(mark, at + 1);
  return at < 0 ? text.length : at;
}
