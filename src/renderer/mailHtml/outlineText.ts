import { recolour } from "./adaptForDark";
import { Backgrounds, COLOUR_STOP, computedColour } from "./backgrounds";
import { type Box, toBox } from "./boxes";
import { BLACK, blendOver, contrast, luminance, type Rgba, toCss, WHITE } from "./colours";

/**
 * Text on a picture or a gradient can have any colour behind it, even its own. A thin outline keeps it readable, and
 * can hardly be seen where it was readable anyway.
 */

/** Ordinary mail has far fewer. Beyond them, text has no outline, and isn't quoted if a picture may hide it. */
const PICTURES_MAX = 500;
const TEXTS_MAX = 10_000;
const CONTRAST_MIN = 1.5;
const OUTLINE_CONTRAST_MIN = 2.5;
/** A stronger one would blur dark letters. */
const PALE_WHITE: Rgba = { ...WHITE, a: 0.6 };
/** Lines can overlap a picture a little without a letter lying on it. */
const OVERLAP_MIN_PX = 3;
const HAS_PICTURE = /\burl\(|gradient\(|image|cross-fade/i;
const BLOCKED_PICTURE = /url\(""\)/g;

interface Picture {
  element: Element;
  box: Box;
  /** The colours of a gradient; null for a picture, which can have any. */
  colours: Rgba[] | null;
  /** The colour around the letters that a gradient fills; null if it fills the background. */
  aroundLetters: Rgba | null;
}

const outlined = new WeakSet<Element>();

/** Returns the elements whose own text has an outline. */
export function outlineTextOnPictures({ body }: Document, view: Window): Set<Element> {
  const backgrounds = new Backgrounds(view, pageColour(body, view));
  const pictures = findPictures(body, backgrounds, view);
  if (pictures.length === 0) return new Set();

  const outlines = new Map<HTMLElement, Rgba[]>();
  const range = body.ownerDocument.createRange();
  const texts = body.ownerDocument.createTreeWalker(body, NodeFilter.SHOW_TEXT);
  for (let count = 0; count < TEXTS_MAX && texts.nextNode(); count++) {
    const element = texts.currentNode.parentElement!;
    if (!texts.currentNode.nodeValue!.trim() || outlines.has(element)) continue;
    range.selectNodeContents(texts.currentNode);
    const lines = Array.from(range.getClientRects(), toBox);
    const behind = pictures.filter(
      (picture) => lines.some((line) => isOn(line, picture.box)) && !isCovered(picture, element, backgrounds),
    );
    if (behind.length === 0) continue;
    const ink = computedColour(view.getComputedStyle(element).webkitTextFillColor) ?? BLACK;
    if (!behind.some((picture) => mayHide(picture, ink))) continue;
    // Letters without a colour of their own show only their outline.
    const outline = ink.a < 0.5 ? [BLACK, WHITE] : [outlineColour(ink, backgrounds.colourBehind(element))];
    outlines.set(element, outline);
  }
  for (const [element, [inner, outer = inner]] of outlines) {
    // A second outline could change the mail again, if its style sheet looks for the first.
    if (outlined.has(element)) continue;
    outlined.add(element);
    const shadow = `0 0 1px ${toCss(inner!)}, 0 0 2px ${toCss(outer!)}`;
    recolour(element, "text-shadow", shadow, "fg");
  }
  return new Set(outlines.keys());
}

/** Black or white: the one that is hardly seen on the colour behind the picture, if the text stands out from it. */
function outlineColour(ink: Rgba, ground: Rgba): Rgba {
  const [near, far] = luminance(ground) > 0.18 ? [PALE_WHITE, BLACK] : [BLACK, PALE_WHITE];
  return contrast(near, ink) >= OUTLINE_CONTRAST_MIN ? near : far;
}

export const pageColour = ({ ownerDocument }: HTMLElement, view: Window): Rgba =>
  blendOver(
    computedColour(view.getComputedStyle(ownerDocument.documentElement).backgroundColor) ?? WHITE,
    WHITE,
  );

function findPictures(body: HTMLElement, backgrounds: Backgrounds, view: Window): Picture[] {
  const sheets = Array.from(body.querySelectorAll("style"), ({ textContent }) => textContent);
  const styles = Array.from(body.querySelectorAll("[style]"), (element) => element.getAttribute("style")!);
  const mayHaveBackgrounds =
    HAS_PICTURE.test(body.style.cssText) || [...sheets, ...styles].some((css) => HAS_PICTURE.test(css));
  const elements = mayHaveBackgrounds
    ? [body, ...body.querySelectorAll("*")]
    : [...body.querySelectorAll("img")];
  return elements
    .map((element) => ({ element, image: backgrounds.imageOf(element).replace(BLOCKED_PICTURE, "none") }))
    .filter(({ element, image }) => element.localName === "img" || image.includes("("))
    .slice(0, PICTURES_MAX)
    .map(({ element, image }) => {
      const box = toBox(element.getBoundingClientRect());
      const isGradient = element.localName !== "img" && !/url\(|image|cross-fade/.test(image);
      if (!isGradient) return { element, box, colours: null, aroundLetters: null };
      const ground =
        element === body ? backgrounds.pageColour : backgrounds.colourBehind(element.parentElement!);
      return {
        element,
        box,
        colours: (image.match(COLOUR_STOP) ?? []).map((stop) =>
          blendOver(computedColour(stop) ?? ground, ground),
        ),
        aroundLetters: view.getComputedStyle(element).backgroundClip === "text" ? ground : null,
      };
    });
}

const isOn = (line: Box, picture: Box) =>
  Math.min(line.right, picture.right) - Math.max(line.left, picture.left) >= OVERLAP_MIN_PX &&
  Math.min(line.bottom, picture.bottom) - Math.max(line.top, picture.top) >= OVERLAP_MIN_PX;

/** Whether an opaque background lies between the picture and the text. */
function isCovered(picture: Picture, element: Element, backgrounds: Backgrounds): boolean {
  if (element.contains(picture.element)) return false;
  return backgrounds.isOpaque(element) || isCovered(picture, element.parentElement!, backgrounds);
}

function mayHide({ colours, aroundLetters }: Picture, ink: Rgba): boolean {
  if (!colours) return true;
  if (aroundLetters)
    return ink.a < 1 && colours.some((colour) => contrast(colour, aroundLetters) < CONTRAST_MIN);
  // The colours between two of them are in the gradient, too.
  const lightest = Math.max(...colours.map(luminance));
  const darkest = Math.min(...colours.map(luminance));
  const own = luminance(ink);
  return (
    ink.a < 0.5 ||
    ((own + 0.05) / (lightest + 0.05) < CONTRAST_MIN && (darkest + 0.05) / (own + 0.05) < CONTRAST_MIN)
  );
}
