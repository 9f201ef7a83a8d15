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

export interface OpenMail {
  /** What the reader shows of each text, except of its folded text. */
  shown: ReadonlyMap<Text, string>;
  /** Whether the search took too long. What wasn't reached counts as hidden. */
  isCutShort: boolean;
}

/** Reads what the reader shows of a mail. That is nothing unless the mail is open. */
export function readOpenMail(mail: HTMLElement): OpenMail {
  const texts = textsOf(mail);
  const letters = lettersOf(texts);
  const frames = document.querySelectorAll<HTMLIFrameElement>("iframe.mail-frame");
  const open = [...frames].find(
    ({ contentDocument }) => contentDocument && lettersOf(textsOf(contentDocument.body)) === letters,
  );
  if (!open) return { shown: new Map(), isCutShort: false };
  const doc = open.contentDocument!;
  const { scrollLeft } = doc.documentElement;
  const restore = showSidewaysOverflow(doc);
  try {
    const sight = new Sight(doc);
    const shownLetters = readLetters(doc, sight);
    let at = 0;
    const rests = texts.map((text): [Text, string] => {
      const rest = text.data.replace(/\S/g, () => shownLetters[at++]!);
      return [text, rest.replaceAll(HIDDEN, "")];
    });
    const shown = new Map(rests.filter(([, rest]) => !rest.includes(FOLDED)));
    return { shown, isCutShort: sight.isTimeUp };
  } finally {
    restore();
    doc.documentElement.scrollLeft = scrollLeft;
  }
}

const isBefore = (a: Node, b: Node) =>
  (a.compareDocumentPosition(b) & Node.DOCUMENT_POSITION_FOLLOWING) !== 0;

function readLetters({ body, images }: Document, sight: Sight): string {
  let nextPicture = 0;
  const shown = textsOf(body).map((text) => {
    // Whoever gets to a picture goes on reading below it.
    while (images[nextPicture] && isBefore(images[nextPicture]!, text)) {
      sight.isPictureSeen(images[nextPicture++]!);
    }
    return text.parentElement!.closest(".nuvelo-quoted[hidden]")
      ? text.data.replace(/\S/g, FOLDED)
      : sight.seenWords(text, HIDDEN);
  });
  return withoutSpaces(shown.join(""));
}
