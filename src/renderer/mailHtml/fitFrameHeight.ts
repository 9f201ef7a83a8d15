import { createWidthFitter } from "./fitWidth";
import { frameContentHeight } from "./frameDocument";
import { replaceWithAltText } from "./pictures";

const HEIGHT_MIN = 120;
const HEIGHT_MAX = 60_000;

/** Keeps a frame as tall as its mail. Returns a function that stops this. */
export function fitFrameHeight(frame: HTMLIFrameElement, doc: Document): () => void {
  let fittedHeight = 0;
  let bottom = -1;
  const fitWidth = createWidthFitter(doc);
  const adjust = () => {
    // Measuring lays the whole mail out again, so it is done only when something has grown or shrunk.
    const newBottom = doc.body.getBoundingClientRect().bottom;
    const isCut = doc.documentElement.scrollHeight > fittedHeight;
    if (newBottom === bottom && !isCut) return;
    bottom = newBottom;
    const previousHeight = fittedHeight;
    fittedHeight = Math.min(HEIGHT_MAX, Math.max(HEIGHT_MIN, frameContentHeight(frame, doc) + 8));
    // A mail sized relative to its viewport grows with the frame and never fits, so it has to scroll inside.
    if (fittedHeight === HEIGHT_MAX || (isCut && fittedHeight === previousHeight))
      doc.documentElement.style.overflowY = "auto";
    frame.style.height = `${fittedHeight}px`;
  };
  const refit = () => {
    fitWidth();
    adjust();
  };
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
    doc.removeEventListener("load", refitSoon, true);
    doc.removeEventListener("error", onError, true);
  };
}
