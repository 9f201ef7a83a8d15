import { t } from "../../i18n/t";
import { withOffscreenMail } from "../../mailHtml/mailFrames";
import { readOpenMail } from "../../mailHtml/openMail";
import { prepareBody } from "../../mailHtml/prepareBody";
import { applyReadingOrder, findReadingOrder } from "../../mailHtml/readingOrder";
import { findUndrawn, findUnseen, removeUnseen } from "../../mailHtml/seenText";
import { addEmptyLines, findSpacedParagraphs } from "./gaps";
import { inlineSheetStyles } from "./sheetStyles";

/** Reads a mail for a letter that quotes it. Returns what its reader sees, with the styles that it has there. */
export function readQuotedMail(html: string): HTMLElement {
  // The core has disabled the style sheets, because no browser may apply them to the letter.
  const visible = html.replace(/<style type=text\/plain /gi, "<style ");
  const { attributes, isShortened, ...clean } = prepareBody(
    { visible, quoted: "", trailing: "" },
    { allowsRemotePictures: true, resolveCid: () => undefined },
  );
  const { body } = new DOMParser().parseFromString(`<!doctype html><body>${clean.visible}`, "text/html");
  body.dir = attributes.dir ?? "";
  const openMail = readOpenMail(body);
  const isCutShort = withOffscreenMail(body, attributes, (frame) => {
    const unseen = findUnseen(body, frame, openMail.shown);
    const order = findReadingOrder(body, frame, unseen);
    const spaced = findSpacedParagraphs(body, frame);
    inlineSheetStyles(body, frame);
    removeUnseen(unseen);
    applyReadingOrder(order);
    addEmptyLines(spaced);
    return unseen.isCutShort || openMail.isCutShort;
  });
  // `disarmTracking` leaves these in the place of tracking pixels.
  for (const pixel of body.querySelectorAll("img[data-zm47-pixel]")) pixel.remove();
  // Readers see these words only if they look for them.
  for (const picture of body.querySelectorAll("img")) picture.removeAttribute("title");
  if (isShortened || isCutShort) {
    const note = body.ownerDocument.createElement("p");
    note.textContent = `[${t("reading.shortened")}]`;
    body.append(note);
  }
  return body;
}

/** Any other HTML from outside, such as pasted text, loses only what no browser would draw. */
export function applyStyles(body: HTMLElement): void {
  // The style sheets of a quoted mail must not hide the writer's own text.
  for (const quote of body.querySelectorAll<HTMLElement>("body > blockquote:has(style)")) {
    applyStyles(quote);
    for (const sheet of quote.querySelectorAll("style")) sheet.remove();
  }
  if (!body.querySelector("style, [hidden], [style]:not(blockquote)")) return;
  withOffscreenMail(body, {}, (frame) => {
    const undrawn = findUndrawn(body, frame);
    inlineSheetStyles(body, frame);
    removeUnseen(undrawn);
  });
}
