import { widthFitter } from "./fitWidth";
import { frameContentHeight } from "./frameDocument";
import { putInWords } from "./pictures";

const MIN_HEIGHT = 120;
const MAX_HEIGHT = 60_000;

/** Makes a frame as tall as its mail, now and whenever that changes; the answer ends it. */
export function followHeight(frame: HTMLIFrameElement, doc: Document): () => void {
  let fitted = 0;
  let bottom = -1;
  const fitWidth = widthFitter(doc);
  const adjust = () => {
    // Measuring lays the whole mail out again, so it is done only when something has grown or shrunk.
    const now = doc.body.getBoundingClientRect().bottom;
    const isCut = doc.documentElement.scrollHeight > fitted;
    if (now === bottom && !isCut) return;
    bottom = now;
    const before = fitted;
    fitted = Math.min(MAX_HEIGHT, Math.max(MIN_HEIGHT, frameContentHeight(frame, doc) + 8));
    // A mail with parts as tall as their window grows with its frame: it never fits, and has to scroll inside.
    if (fitted === MAX_HEIGHT || (isCut && fitted === before)) doc.documentElement.style.overflowY = "auto";
    frame.style.height = `${fitted}px`;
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
  // Not at once: a size that changes while sizes are being told counts as an error of the page.
  const sizes = new ResizeObserver(refitSoon);
  sizes.observe(doc.documentElement);
  sizes.observe(doc.body);
  doc.addEventListener("load", refitSoon, true);
  const onError = ({ target }: Event) => {
    if ((target as Element).tagName === "IMG") putInWords(target as HTMLImageElement);
    adjust();
  };
  doc.addEventListener("error", onError, true);
  doc.fonts.ready.then(adjust);
  return () => {
    sizes.disconnect();
    cancelAnimationFrame(next);
    doc.removeEventListener("load", refitSoon, true);
    doc.removeEventListener("error", onError, true);
  };
}
