import { t } from "../i18n/t";
import { adaptForDark, adaptToBlockedBackgrounds } from "./adaptForDark";
import { foldToken, setQuoteOpen } from "./foldMarkup";
import { followHeight } from "./followHeight";
import { type FrameLook, frameDocument } from "./frameDocument";
import type { CleanBody } from "./prepareBody";

/** A script-free frame that holds a mail, with its colours adapted and its height fitted. */
export interface WrittenFrame {
  element: HTMLIFrameElement;
  doc: Document;
  /** Identifies the app's own fold. */
  token: string;
  /** Stops tracking the mail's height. */
  stop: () => void;
}

export const foldLabels = () => ({
  show: t("reading.showEarlier"),
  hide: t("reading.hideEarlier"),
});

/**
 * Writes the mail straight into an empty frame, so that its colours and height are set before the first
 * paint.
 */
function writeFrame(place: Element, body: CleanBody, look: FrameLook): WrittenFrame {
  const element = document.createElement("iframe");
  element.sandbox.add("allow-same-origin");
  element.title = t("frame.title");
  element.className = "mail-frame block w-full border-0";
  // Even in a dark window, a mail on a white page must not apply its dark-mode styles.
  if (!look.dark) element.classList.add("bg-white", "scheme-light");
  element.dataset.dark = look.dark ? "adapted" : "light";
  place.append(element);

  const doc = element.contentDocument!;
  const token = foldToken();
  doc.open();
  doc.write(frameDocument(body, look, { labels: foldLabels(), token }));
  doc.close();
  if (look.dark) adaptQuietly(adaptForDark, doc);
  else if (body.blocked > 0) adaptQuietly(adaptToBlockedBackgrounds, doc);
  if (look.quoteOpen) setQuoteOpen(doc, token, true, foldLabels(), true);
  return { element, doc, token, stop: followHeight(element, doc) };
}

function adaptQuietly(adapt: typeof adaptForDark, doc: Document): void {
  try {
    adapt(doc, doc.defaultView!);
  } catch {
    // An unadapted mail is still better than none.
  }
}

/** The frame of the mail that will probably be opened next, laid out invisibly. */
let ready: { body: CleanBody; look: FrameLook; width: number; frame: WrittenFrame } | null = null;

/** The width at which the last mail was shown. */
let shownWidth = 0;

export function writeAhead(body: CleanBody, look: FrameLook): void {
  // Pictures from the network would tell their sender that the mail is read.
  if (body.remotePictures || shownWidth === 0) return;
  dropReady();
  const waitingRoom = document.createElement("div");
  waitingRoom.inert = true;
  waitingRoom.className = "invisible fixed top-0 h-0 overflow-hidden";
  waitingRoom.style.width = `${shownWidth}px`;
  document.body.append(waitingRoom);
  ready = { body, look, width: shownWidth, frame: writeFrame(waitingRoom, body, look) };
  // An animation could hang the page later, and the open mail would get the blame.
  if (ready.frame.doc.getAnimations().length > 0) dropReady();
}

export function dropReady(): void {
  ready?.frame.stop();
  ready?.frame.element.parentElement?.remove();
  ready = null;
}

/** Shows a mail in `place`, replacing the previous one. */
export function showFrame(place: Element, body: CleanBody, look: FrameLook): WrittenFrame {
  const before = place.firstElementChild;
  shownWidth = place.clientWidth;
  const frame = takeReady(place, body, look) ?? writeFrame(place, body, look);
  // Removing it any earlier would shorten the page for a moment and lose the scroll position.
  before?.remove();
  return frame;
}

function takeReady(place: Element, body: CleanBody, look: FrameLook): WrittenFrame | null {
  const fits =
    ready?.body === body &&
    ready.width === shownWidth &&
    ready.look.dark === look.dark &&
    ready.look.ash === look.ash &&
    !look.quoteOpen &&
    "moveBefore" in place;
  if (!ready || !fits) return null;
  const { frame } = ready;
  const waitingRoom = frame.element.parentElement!;
  // Any other way of moving it would empty the frame.
  place.moveBefore(frame.element, null);
  waitingRoom.remove();
  ready = null;
  return frame;
}
