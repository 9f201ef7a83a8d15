import { outlineTextOnPictures } from "./outlineText";
import { Sight, showSidewaysOverflow } from "./seenText";

/**
 * A mail's style sheets can tell its copy from the open mail, which may be folded, or show pictures of another size. So
 * the reader's own frame has the last word on what can be seen.
 */

/** Stands for a hidden letter. No parsed HTML has it. */
const HIDDEN = "\0";
/** What the reader has added, and what stands for a picture. */
const ADDED = "style, .nuvelo-fold, .nuvelo-picture";

const withoutSpaces = (text: string) => text.replace(/\s/g, "");

function textsOf(body: HTMLElement): Text[] {
  const walker = body.ownerDocument.createTreeWalker(body, NodeFilter.SHOW_TEXT);
  const texts: Text[] = [];
  while (walker.nextNode()) texts.push(walker.currentNode as Text);
  return texts.filter(({ data, parentElement }) => data.trim() && !parentElement!.closest(ADDED));
}

const lettersOf = (texts: readonly Text[]) => withoutSpaces(texts.map(({ data }) => data).join(""));

/** Returns what the reader shows of each text that it hides, wholly or in part. Only an open mail has any. */
export function findHiddenInReader(mail: HTMLElement): Map<Text, string> {
  const texts = textsOf(mail);
  const letters = lettersOf(texts);
  const hidden = new Map<Text, string>();
  const frames = document.querySelectorAll<HTMLIFrameElement>("iframe.mail-frame");
  const open = [...frames].find(
    ({ contentDocument }) => contentDocument && lettersOf(textsOf(contentDocument.body)) === letters,
  );
  if (!open) return hidden;
  const shown = shownLetters(open.contentDocument!);
  let at = 0;
  for (const text of texts) {
    const rest = text.data.replace(/\S/g, (letter) => (shown[at++] === HIDDEN ? "" : letter));
    if (rest !== text.data) hidden.set(text, rest);
  }
  return hidden;
}

function shownLetters(doc: Document): string {
  const view = doc.defaultView!;
  const restore = showSidewaysOverflow(doc);
  const { scrollLeft } = doc.documentElement;
  const sight = new Sight({ doc, view, outlined: outlineTextOnPictures(doc, view) });
  const shown = textsOf(doc.body).map((text) =>
    // The folded messages are judged by their copy.
    text.parentElement!.closest(".nuvelo-quoted[hidden]") ? text.data : sight.seenWords(text, HIDDEN),
  );
  doc.documentElement.scrollLeft = scrollLeft;
  restore();
  return withoutSpaces(shown.join(""));
}
