import { t } from "../i18n/t";
import { adaptForDark, adaptToBlockedBackgrounds } from "./adaptForDark";
import { fitFrameHeight } from "./fitFrameHeight";
import { foldToken, setQuoteOpen } from "./foldMarkup";
import { type FrameOptions, frameDocument } from "./frameDocument";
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

/** The frames of the mail that is shown, without the one that is laid out in advance. */
export const openFrames = () => [
  ...document.querySelectorAll<HTMLIFrameElement>("iframe.mail-frame:not([inert] *)"),
];

export const foldLabels = () => ({
  show: t("reading.showEarlier"),
  hide: t("reading.hideEarlier"),
});

/**
 * Writes the mail straight into an empty frame, so that its colours and height are set before the first
 * paint.
 */
function writeFrame(container: Element, body: CleanBody, options: FrameOptions): WrittenFrame {
  const element = document.createElement("iframe");
  element.sandbox.add("allow-same-origin");
  element.title = t("frame.title");
  element.className = "mail-frame block w-full border-0";
  // Even in a dark window, a mail on a white page must not apply its dark-mode styles.
  if (!options.dark) element.classList.add("bg-white", "scheme-light");
  element.dataset.dark = options.dark ? "adapted" : "light";
  container.append(element);

  const doc = element.contentDocument!;
  const token = foldToken();
  doc.open();
  doc.write(frameDocument(body, options, { labels: foldLabels(), token }));
  doc.close();
  if (options.dark) adaptQuietly(adaptForDark, doc);
  else if (body.blockedCount > 0) adaptQuietly(adaptToBlockedBackgrounds, doc);
  // The last argument skips the fade.
  if (options.quoteOpen) setQuoteOpen(doc, token, true, foldLabels(), true);
  return { element, doc, token, stopTrackingHeight: fitFrameHeight(element, doc) };
}

function adaptQuietly(adapt: typeof adaptForDark, doc: Document): void {
  try {
    adapt(doc, doc.defaultView!);
  } catch {
    // An unadapted mail is still better than none.
  }
}

/** The frame of the mail that will probably be opened next, laid out invisibly. */
let prerendered: { body: CleanBody; options: FrameOptions; width: number; frame: WrittenFrame } | null = null;

/** The width at which the last mail was shown. */
let shownWidth = 0;

export function prerenderFrame(body: CleanBody, options: FrameOptions): void {
  // Pictures from the network would tell their sender that the mail is read.
  if (body.allowsRemotePictures || shownWidth === 0) return;
  dropPrerendered();
  const offscreenBox = document.createElement("div");
  offscreenBox.inert = true;
  offscreenBox.className = "invisible fixed top-0 h-0 overflow-hidden";
  offscreenBox.style.width = `${shownWidth}px`;
  document.body.append(offscreenBox);
  prerendered = { body, options, width: shownWidth, frame: writeFrame(offscreenBox, body, options) };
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
  shownWidth = container.clientWidth;
  const frame = takePrerendered(container, body, options) ?? writeFrame(container, body, options);
  // Removing it any earlier would shorten the page for a moment and lose the scroll position.
  before?.remove();
  return frame;
}

function takePrerendered(container: Element, body: CleanBody, options: FrameOptions): WrittenFrame | null {
  const fits =
    prerendered?.body === body &&
    prerendered.width === shownWidth &&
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
