/** This much is drawn in a moment; ten times as much blocks the window for seconds. */
const MOST_TAGS = 40_000;
const MOST_TEXT = 500_000;
/** The browser tries each of the mail's style rules on each element. */
const MOST_MATCHES = 20_000_000;

/** Cuts a huge mail short and leaves any other whole. Picture data is inside tags and doesn't count as text. */
export function shorten(html: string): string {
  const mostTags = Math.min(MOST_TAGS, MOST_MATCHES / html.split("{").length);
  let text = 0;
  let from = 0;
  for (let tags = 1; ; tags++) {
    const tag = html.indexOf("<", from);
    const end = tag < 0 ? html.length : tag;
    text += end - from;
    if (text > MOST_TEXT) return html.slice(0, end - (text - MOST_TEXT));
    if (tag < 0) return html;
    if (tags > mostTags) return html.slice(0, tag);
    const close = html.indexOf(">", tag);
    if (close < 0) return html;
    from = close + 1;
  }
}
