import { t } from "../i18n/t";
import { adaptForDark, adaptToBlockedBackgrounds } from "./adaptForDark";
import { fitFrameHeight, fittedHeight } from "./fitFrameHeight";
import { createWidthFitter } from "./fitWidth";
import { foldToken, setQuoteOpen } from "./foldMarkup";
import { type FrameOptions, frameDocument } from "./frameDocument";
import { blockRemoteImages, PLACEHOLDER_PICTURE } from "./pictures";
import type { CleanBody } from "./prepareBody";

/** A script-free frame that holds a mail, with its colours adapted and its height fitted. */
export interface WrittenFrame {
  element: HTMLIFrameElement;
  doc: Document;
  /** Identifies the app's own fold. */
  token: string;
  /** Stops tracking the mail's height. */
  stopTrackingHeight: () => void;
}

export const foldLabels = () => ({
  show: t("reading.showEarlier"),
  hide: t("reading.hideEarlier"),
});

function createFrame(): HTMLIFrameElement {
  const element = document.createElement("iframe");
  element.sandbox.add("allow-same-origin");
  element.title = t("frame.title");
  return element;
}

/** Writes a mail into a frame that is on the page, and returns the token that identifies the app's own fold. */
function writeMail({ contentDocument }: HTMLIFrameElement, body: CleanBody, options: FrameOptions): string {
  const doc = contentDocument!;
  const token = foldToken();
  doc.open();
  doc.write(frameDocument(body, options, { labels: foldLabels(), token }));
  doc.close();
  return token;
}

/**
 * Writes the mail straight into an empty frame, so that its colours and height are set before the first
 * paint.
 */
function writeFrame(container: Element, body: CleanBody, options: FrameOptions): WrittenFrame {
  const element = createFrame();
  element.className = "mail-frame block w-full border-0";
  // Even in a dark window, a mail on a white page must not apply its dark-mode styles.
  if (!options.dark) element.classList.add("bg-white", "scheme-light");
  element.dataset.dark = options.dark ? "adapted" : "light";
  container.append(element);
  const token = writeMail(element, body, options);
  const doc = element.contentDocument!;
  adaptColours(doc, options.dark, body.blockedCount);
  // The last argument skips the fade.
  if (options.quoteOpen) setQuoteOpen(doc, token, true, foldLabels(), true);
  return { element, doc, token, stopTrackingHeight: fitFrameHeight(element, doc) };
}

function adaptColours(doc: Document, isDark: boolean, blockedCount: number): void {
  try {
    if (isDark) adaptForDark(doc, doc.defaultView!);
    else if (blockedCount > 0) adaptToBlockedBackgrounds(doc, doc.defaultView!);
  } catch {
    // An unadapted mail is still better than none.
  }
}

/** The frame of the mail that will probably be opened next, laid out invisibly. */
let prerendered: { body: CleanBody; options: FrameOptions; width: number; frame: WrittenFrame } | null = null;

/** Where the last mail was shown, and how. */
let reader: { container: Element; width: number; body: CleanBody; options: FrameOptions } | null = null;
const USUAL_WIDTH = 800;

/** The window may have been resized since. A hidden reader has no width. */
const readerWidth = () => reader?.container.clientWidth || reader?.width || USUAL_WIDTH;

export interface OffscreenMail {
  doc: Document;
  view: Window & typeof globalThis;
  /** Shows the mail as a letter would, on a white page and with its pictures. */
  showAsLetter: () => void;
}

/** Kept for the next letter, because creating a frame takes longer than laying out a mail. */
let offscreenFrame: HTMLIFrameElement | null = null;

function keepOffscreenFrame(): HTMLIFrameElement {
  if (offscreenFrame) return offscreenFrame;
  offscreenFrame = createFrame();
  offscreenFrame.tabIndex = -1;
  offscreenFrame.ariaHidden = "true";
  offscreenFrame.style.cssText = "position:fixed;left:-20000px;top:0;border:0;color-scheme:light";
  document.body.append(offscreenFrame);
  return offscreenFrame;
}

const EMPTY_BODY: CleanBody = {
  visible: "",
  quoted: "",
  trailing: "",
  attributes: {},
  blockedCount: 0,
  allowsRemotePictures: false,
  isShortened: false,
};

/** Their places are enough, so nothing needs to be loaded. The reader knows how large its pictures are. */
function replacePictures(mail: HTMLElement): void {
  const pictures = mail.querySelectorAll("img");
  if (pictures.length === 0) return;
  const shown = reader?.container.querySelector("iframe")?.contentDocument?.images ?? [];
  const loaded = new Map(Array.from(shown, (picture) => [picture.getAttribute("src"), picture]));
  for (const picture of pictures) {
    const source = picture.getAttribute("src") ?? "";
    if (source === PLACEHOLDER_PICTURE) continue;
    const { naturalWidth = 0, naturalHeight = 0 } = loaded.get(source) ?? {};
    if (naturalWidth > 0) {
      picture.dataset.nuveloWidth = String(naturalWidth);
      picture.dataset.nuveloHeight = String(naturalHeight);
    }
    picture.src = PLACEHOLDER_PICTURE;
  }
}

/** Lays out a mail as the reader does, but out of sight, and runs `work` on it. Nothing is loaded or painted. */
export function withOffscreenMail<T>(
  mail: HTMLElement,
  attributes: CleanBody["attributes"],
  work: (mail: OffscreenMail) => T,
): T {
  const { dark: isDark, isDarkGlass } = reader?.options ?? { dark: false, isDarkGlass: false };
  const element = keepOffscreenFrame();
  element.style.cssText += `;height:0px;width:${readerWidth()}px;color-scheme:${isDark ? "dark" : "light"}`;
  writeMail(element, { ...EMPTY_BODY, attributes }, { dark: isDark, isDarkGlass });
  const doc = element.contentDocument!;
  /** Each element of the copy stands for the one at the same place in the mail. */
  const showCopy = (hasPictures: boolean) => {
    const copy = mail.cloneNode(true) as HTMLElement;
    if (hasPictures) replacePictures(copy);
    const blockedCount = blockRemoteImages(copy);
    replacePictures(copy);
    doc.body.replaceChildren(...copy.childNodes);
    return blockedCount;
  };
  const showAsLetter = () => {
    element.style.colorScheme = "light";
    doc.body.classList.remove("dark", "ash");
    showCopy(true);
  };
  try {
    const blockedCount = showCopy(reader?.body.allowsRemotePictures ?? false);
    // The mail's style sheets can tell what the reader has changed.
    adaptColours(doc, isDark, blockedCount);
    createWidthFitter(doc, mail)();
    element.style.height = `${fittedHeight(element, doc)}px`;
    return work({ doc, view: doc.defaultView!, showAsLetter });
  } finally {
    doc.open();
    doc.close();
  }
}

export function prerenderFrame(body: CleanBody, options: FrameOptions): void {
  // Pictures from the network would tell their sender that the mail is read.
  if (body.allowsRemotePictures || !reader) return;
  dropPrerendered();
  const offscreenBox = document.createElement("div");
  offscreenBox.inert = true;
  offscreenBox.className = "invisible fixed top-0 h-0 overflow-hidden";
  const width = readerWidth();
  offscreenBox.style.width = `${width}px`;
  document.body.append(offscreenBox);
  prerendered = { body, options, width, frame: writeFrame(offscreenBox, body, options) };
  // An animation could hang the page later, and the open mail would get the blame.
  if (prerendered.frame.doc.getAnimations().length > 0) dropPrerendered();
}

export function dropPrerendered(): void {
  prerendered?.frame.stopTrackingHeight();
  prerendered?.frame.element.parentElement?.remove();
  prerendered = null;
}

/** Shows a mail in `container`, replacing the previous one. */
export function showFrame(container: Element, body: CleanBody, options: FrameOptions): WrittenFrame {
  const before = container.firstElementChild;
  reader = { container, width: container.clientWidth, body, options };
  const frame = takePrerendered(container, body, options) ?? writeFrame(container, body, options);
  // The mail may be answered next.
  requestIdleCallback(keepOffscreenFrame);
  // Removing it any earlier would shorten the page for a moment and lose the scroll position.
  before?.remove();
  return frame;
}

function takePrerendered(container: Element, body: CleanBody, options: FrameOptions): WrittenFrame | null {
  const fits =
    prerendered?.body === body &&
    prerendered.width === container.clientWidth &&
    prerendered.options.dark === options.dark &&
    prerendered.options.isDarkGlass === options.isDarkGlass &&
    !options.quoteOpen &&
    "moveBefore" in container;
  if (!prerendered || !fits) return null;
  const { frame } = prerendered;
  const offscreenBox = frame.element.parentElement!;
  // Any other way of moving it would empty the frame.
  container.moveBefore(frame.element, null);
  offscreenBox.remove();
  prerendered = null;
  return frame;
}
