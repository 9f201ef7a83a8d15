import { createWidthFitter } from "./fitWidth";
import { frameContentHeight } from "./frameDocument";
import { outlineTextOnPictures } from "./outlineText";
import { replaceWithAltText } from "./pictures";

const HEIGHT_MIN = 120;
const HEIGHT_MAX = 60_000;
const OUTLINE_DELAY_MS = 50;

/** The height at which a frame shows all of its mail. */
export const fittedHeight = (frame: HTMLIFrameElement, doc: Document) =>
  Math.min(HEIGHT_MAX, Math.max(HEIGHT_MIN, frameContentHeight(frame, doc) + 8));

/** Keeps a frame as tall as its mail. Returns a function that stops this. */
export function fitFrameHeight(frame: HTMLIFrameElement, doc: Document): () => void {
  let height = 0;
  let bottom = -1;
  const fitWidth = createWidthFitter(doc);
  const adjust = () => {
    // Measuring lays the whole mail out again, so it is done only when something has grown or shrunk.
    const newBottom = doc.body.getBoundingClientRect().bottom;
    const isCut = doc.documentElement.scrollHeight > height;
    if (newBottom === bottom && !isCut) return;
    bottom = newBottom;
    const previousHeight = height;
    height = fittedHeight(frame, doc);
    // A mail sized relative to its viewport grows with the frame and never fits, so it has to scroll inside.
    if (height === HEIGHT_MAX || (isCut && height === previousHeight))
      doc.documentElement.style.overflowY = "auto";
    frame.style.height = `${height}px`;
  };
  const refit = () => {
    fitWidth();
    adjust();
    // All of the text has to be measured, which mustn't delay the first paint, or every frame while the window is resized.
    clearTimeout(outlineTimer);
    outlineTimer = setTimeout(() => outlineTextOnPictures(doc, doc.defaultView!), OUTLINE_DELAY_MS);
  };
  let outlineTimer: ReturnType<typeof setTimeout>;
  refit();
  let next = 0;
  const refitSoon = () => {
    cancelAnimationFrame(next);
    next = requestAnimationFrame(refit);
  };
  // Deferred, because resizing inside a ResizeObserver callback is reported as a page error.
  const resizeObserver = new ResizeObserver(refitSoon);
  resizeObserver.observe(doc.documentElement);
  resizeObserver.observe(doc.body);
  doc.addEventListener("load", refitSoon, true);
  const onError = ({ target }: Event) => {
    if ((target as Element).tagName === "IMG") replaceWithAltText(target as HTMLImageElement);
    adjust();
  };
  doc.addEventListener("error", onError, true);
  doc.fonts.ready.then(adjust);
  return () => {
    resizeObserver.disconnect();
    cancelAnimationFrame(next);
    clearTimeout(outlineTimer);
    doc.removeEventListener("load", refitSoon, true);
    doc.removeEventListener("error", onError, true);
  };
}
