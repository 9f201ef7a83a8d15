/** Characters that reverse the letters after them, for which ordinary text has no use. */
const OVERRIDES = /[\u202d\u202e]/g;

/** More marks on one letter than any script needs. The browser takes minutes to place a hundred thousand. */
const PILE = /(\p{M}{50})\p{M}+/gu;

/** Removes characters that would hang the browser, or let text read differently from what it is. */
export function cleanText(body: HTMLElement): void {
  const texts = body.ownerDocument.createTreeWalker(body, NodeFilter.SHOW_TEXT);
  while (texts.nextNode()) {
    const text = texts.currentNode as Text;
    const clean = text.data.replace(PILE, "$1").replace(OVERRIDES, "");
    if (clean.length < text.length) text.data = clean;
  }
}
