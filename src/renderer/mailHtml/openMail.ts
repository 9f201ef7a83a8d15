import { showSidewaysOverflow } from "./seenText";
import { Sight } from "./sight";

/**
 * A mail's style sheets can tell its copy from the open mail, which may be folded, or show pictures of another size. So
 * the reader's own frame has the last word on what can be seen.
 */

/** These stand for letters that the reader doesn't show. Text never needs them. */
const HIDDEN = "\0";
const FOLDED = "\uffff";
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

/** Returns what the reader shows of each text of a mail. Only an open mail has any, and none of its folded text. */
export function readOpenMail(mail: HTMLElement): Map<Text, string> {
  const texts = textsOf(mail);
  const letters = lettersOf(texts);
  const frames = document.querySelectorAll<HTMLIFrameElement>("iframe.mail-frame");
  const open = [...frames].find(
    ({ contentDocument }) => contentDocument && lettersOf(textsOf(contentDocument.body)) === letters,
  );
  if (!open) return new Map();
  const shown = shownLetters(open.contentDocument!);
  if (!shown) return new Map();
  let at = 0;
  const rests = texts.map((text): [Text, string] => {
    const rest = text.data.replace(/\S/g, () => shown[at++]!);
    return [text, rest.replaceAll(HIDDEN, "")];
  });
  return new Map(rests.filter(([, rest]) => !rest.includes(FOLDED)));
}

const isBefore = (a: Node, b: Node) =>
  (a.compareDocumentPosition(b) & Node.DOCUMENT_POSITION_FOLLOWING) !== 0;

/** Returns null if the search took too long. */
function shownLetters(doc: Document): string | null {
  const restore = showSidewaysOverflow(doc);
  const { scrollLeft } = doc.documentElement;
  const sight = new Sight(doc);
  let nextPicture = 0;
  const shown = textsOf(doc.body).map((text) => {
    // Whoever gets to a picture goes on reading below it.
    while (doc.images[nextPicture] && isBefore(doc.images[nextPicture]!, text)) {
      sight.isPictureSeen(doc.images[nextPicture++]!);
    }
    return text.parentElement!.closest(".nuvelo-quoted[hidden]")
      ? text.data.replace(/\S/g, FOLDED)
      : sight.seenWords(text, HIDDEN);
  });
  doc.documentElement.scrollLeft = scrollLeft;
  restore();
  return sight.isTimeUp ? null : withoutSpaces(shown.join(""));
}
