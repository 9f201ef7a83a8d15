/** This much is drawn in a moment; ten times as much blocks the window for seconds. */
const TAGS_MAX = 40_000;
const TEXT_MAX = 500_000;
/** The browser tries each of the mail's style rules on each element. */
const MATCHES_MAX = 20_000_000;

/** Cuts a huge mail short and leaves any other whole. Picture data is inside tags and doesn't count as text. */
export function shorten(html: string): string {
  const mostTags = Math.min(TAGS_MAX, MATCHES_MAX / html.split("{").length);
  let text = 0;
  let from = 0;
  for (let tags = 1; ; tags++) {
    const tag = html.indexOf("<", from);
    const end = tag < 0 ? html.length : tag;
    text += end - from;
    if (text > TEXT_MAX) return html.slice(0, end - (text - TEXT_MAX));
    if (tag < 0) return html;
    if (tags > mostTags) return html.slice(0, tag);
    const close = html.indexOf(">", tag);
    if (close < 0) return html;
    from = close + 1;
  }
}
