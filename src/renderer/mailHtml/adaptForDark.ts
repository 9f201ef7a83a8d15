import { Backgrounds, COLOUR_STOP, computedColour } from "./backgrounds";
import {
  blendOver,
  darkenBackground,
  luminance,
  needsPlate,
  type Rgba,
  readableOn,
  toCss,
  WHITE,
} from "./colours";

/** In a huge mail, the elements after this many keep their colours. */
const ELEMENTS_MAX = 6000;
const LIGHT_BG = 0.35;
const FALLBACK_PAGE: Rgba = { r: 30, g: 26, b: 43, a: 1 };
const SKIP = new Set("IMG BR HR STYLE SCRIPT SVG PATH VIDEO PICTURE SOURCE META LINK".split(" "));
const SAMPLE_WIDTH = 64;
const PICTURE = /url\("[^"]/;
const BLOCKED_PICTURE = 'url("")';

/** The inline styles that elements had before they were recoloured. */
const originalStyles = new WeakMap<Element, string>();

function recolour(element: HTMLElement, property: string, value: string, mark = "bg"): void {
  if (!originalStyles.has(element)) originalStyles.set(element, element.style.cssText);
  element.style.setProperty(property, value, "important");
  element.dataset.nuveloDark = mark;
}

/**
 * The browser copies text with its current colours, and those of a dark page are unreadable anywhere else. So
 * this restores the original colours, with black as the default, until the next animation frame.
 */
export function restoreColoursForCopy({ body }: Document): void {
  const className = body.className;
  const recoloured = [body, ...body.querySelectorAll<HTMLElement>("[data-nuvelo-dark]")];
  const styles = recoloured.map((element) => element.style.cssText);
  body.classList.remove("dark");
  for (const element of recoloured)
    element.style.cssText = originalStyles.get(element) ?? element.style.cssText;
  body.style.color ||= "#000";
  requestAnimationFrame(() => {
    body.className = className;
    for (const [at, element] of recoloured.entries()) element.style.cssText = styles[at]!;
  });
}

const elementsOf = ({ body }: Document) =>
  [...body.querySelectorAll<HTMLElement>("*")].slice(0, ELEMENTS_MAX);

/** Recolours a mail made for a white page so that it reads well on a dark one. */
export function adaptForDark(doc: Document, win: Window): void {
  if (!doc.body) return;
  const page = computedColour(win.getComputedStyle(doc.body).backgroundColor) ?? FALLBACK_PAGE;
  const elements = elementsOf(doc);
  const grounds = new Backgrounds(win, page);

  const kept = keepColoursOnPictures(elements, grounds, win);
  const adapted = elements.filter((element) => !kept.has(element));
  darkenBackgrounds(adapted, grounds);
  makeReadable([doc.body, ...adapted], win, grounds);
  for (const picture of doc.body.querySelectorAll("img")) {
    if (kept.has(picture) || luminance(grounds.colourBehind(picture)) > LIGHT_BG) continue;
    if (picture.complete) addWhitePlateIfNeeded(picture);
    else picture.addEventListener("load", () => addWhitePlateIfNeeded(picture), { once: true });
  }
}

/** On the white page, recolours the text that is unreadable without its blocked background picture. */
export function adaptToBlockedBackgrounds(doc: Document, win: Window): void {
  const root = computedColour(win.getComputedStyle(doc.documentElement).backgroundColor);
  const grounds = new Backgrounds(win, root ? blendOver(root, WHITE) : WHITE);
  const bare = new Set<Element | null>();
  const elements = [doc.body, ...elementsOf(doc)];
  for (const element of elements) {
    const isBare = bare.has(element.parentElement) && !grounds.isOpaque(element);
    if (isBare || grounds.imageOf(element).includes(BLOCKED_PICTURE)) bare.add(element);
  }
  makeReadable(
    elements.filter((element) => bare.has(element)),
    win,
    grounds,
  );
}

/**
 * A background picture can't be darkened, so the text on it keeps the colours that it has on the white page.
 * Returns the elements that have such a picture behind them.
 */
function keepColoursOnPictures(elements: HTMLElement[], grounds: Backgrounds, win: Window): Set<HTMLElement> {
  const pictured = new Set(
    elements.filter((element) => PICTURE.test(grounds.imageOf(element)) && element.textContent.trim()),
  );
  const kept = new Set(pictured);
  if (kept.size === 0) return kept;
  for (const element of elements) {
    if (kept.has(element.parentElement!) && !grounds.isOpaque(element)) kept.add(element);
  }

  const { body } = win.document;
  const className = body.className;
  body.classList.remove("dark");
  const light = new Backgrounds(win, WHITE);
  const backgrounds = [...pictured]
    .filter((element) => !kept.has(element.parentElement!))
    .map((element) => ({ element, colour: light.colourBehind(element) }));
  const texts = [...kept].map((element) => ({ element, colour: win.getComputedStyle(element).color }));
  body.className = className;

  for (const { element, colour } of backgrounds) {
    recolour(element, "background-color", toCss(colour));
    grounds.replaceColour(element, colour);
  }
  for (const { element, colour } of texts) recolour(element, "color", colour, "fg");
  return kept;
}

const isSkipped = (element: Element) => SKIP.has(element.tagName.toUpperCase());

/** The dark counterpart of a background colour that would glare; null for any other. */
function darkened(colour: Rgba | null, page: Rgba): Rgba | null {
  if (!colour || colour.a < 0.5) return null;
  const shown = blendOver(colour, page);
  return luminance(shown) > LIGHT_BG ? darkenBackground(shown, page) : null;
}

function darkenBackgrounds(elements: HTMLElement[], grounds: Backgrounds): void {
  // Every background is read before the first is changed: mixing the two makes the page restyle itself each time.
  const backgrounds = elements
    .filter((element) => !isSkipped(element) && !element.dataset.nuveloDark)
    .map((element) => ({
      element,
      colour: grounds.colourOf(element),
      gradient: grounds.gradientOf(element),
    }));
  for (const { element, colour, gradient } of backgrounds) {
    const dark = darkened(colour, grounds.pageColour);
    if (dark) {
      recolour(element, "background-color", toCss(dark));
      grounds.replaceColour(element, dark);
    }
    const darkGradient = gradient.replace(COLOUR_STOP, (stop) => {
      const darkStop = darkened(computedColour(stop), grounds.pageColour);
      return darkStop ? toCss(darkStop) : stop;
    });
    if (darkGradient !== gradient) {
      recolour(element, "background-image", darkGradient);
      grounds.replaceImage(element, darkGradient);
    }
  }
}

function makeReadable(elements: HTMLElement[], win: Window, grounds: Backgrounds): void {
  // Here, too, everything is read before anything is changed.
  const changed = new Set<Element | null>();
  const texts = elements.flatMap((element) => {
    if (changed.has(element.parentElement)) changed.add(element);
    if (isSkipped(element) || !hasOwnText(element)) return [];
    const colour = computedColour(win.getComputedStyle(element).color);
    if (!colour || colour.a === 0) return [];
    // Text that is readable on a background of its own must not inherit the new colour of the text around it.
    const readable =
      readableOn(colour, grounds.colourBehind(element)) ?? (changed.has(element) ? colour : null);
    if (!readable) return [];
    changed.add(element);
    return [{ element, readable }];
  });
  for (const { element, readable } of texts) recolour(element, "color", toCss(readable), "fg");
}

/** A list item's number or bullet counts as its text. */
function hasOwnText(element: Element): boolean {
  if (element.localName === "li") return true;
  for (const node of element.childNodes) {
    if (node.nodeType === Node.TEXT_NODE && node.nodeValue?.trim()) return true;
  }
  return false;
}

/** Puts a white plate under dark artwork with a transparent background. */
function addWhitePlateIfNeeded(picture: HTMLImageElement): void {
  const { naturalWidth, naturalHeight } = picture;
  if (picture.dataset.nuveloPlate || naturalWidth < 16 || naturalHeight < 8) return;
  const canvas = picture.ownerDocument.createElement("canvas");
  canvas.width = Math.min(SAMPLE_WIDTH, naturalWidth);
  canvas.height = Math.max(1, Math.round((naturalHeight * canvas.width) / naturalWidth));
  const context = canvas.getContext("2d", { willReadFrequently: true });
  if (!context) return;

  let plate = false;
  try {
    context.drawImage(picture, 0, 0, canvas.width, canvas.height);
    plate = needsPlate(context.getImageData(0, 0, canvas.width, canvas.height).data);
  } catch {
    // The pixels of a picture from another origin cannot be read.
  }
  picture.dataset.nuveloPlate = plate ? "1" : "0";
  if (plate) {
    picture.style.setProperty("background-color", "#ffffff", "important");
    picture.style.setProperty("padding", "3px", "important");
    picture.style.setProperty("border-radius", "4px", "important");
  }
}
