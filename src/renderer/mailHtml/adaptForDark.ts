import {
  darkenBackground,
  luminance,
  needsPlate,
  over,
  parseColor,
  type Rgba,
  readableOn,
  toCss,
} from "./colours";

/** What stands further down in a giant mail keeps its colours. */
const MOST_ELEMENTS = 6000;
const LIGHT_BG = 0.35;
const FALLBACK_PAGE: Rgba = { r: 30, g: 26, b: 43, a: 1 };
const SKIP = new Set("IMG BR HR STYLE SCRIPT SVG PATH VIDEO PICTURE SOURCE META LINK".split(" "));
const SAMPLE_WIDTH = 64;

/** The styles that the elements came with. */
const ownStyles = new WeakMap<Element, string>();

function recolour(element: HTMLElement, property: string, colour: Rgba): void {
  if (!ownStyles.has(element)) ownStyles.set(element, element.style.cssText);
  element.style.setProperty(property, toCss(colour), "important");
}

/**
 * The browser copies text with the colours that it has at that moment, and those of a dark page are unreadable anywhere
 * else. So the mail is as it was sent until the next picture is drawn, and its plain text black.
 */
export function undoForCopy({ body }: Document): void {
  const look = body.className;
  const recoloured = [body, ...body.querySelectorAll<HTMLElement>("[data-nuvelo-dark]")];
  const styles = recoloured.map((element) => element.style.cssText);
  body.className = "";
  for (const element of recoloured) element.style.cssText = ownStyles.get(element) ?? "";
  body.style.color = "#000";
  requestAnimationFrame(() => {
    body.className = look;
    for (const [at, element] of recoloured.entries()) element.style.cssText = styles[at]!;
  });
}

/** Recolours a mail made for a white page so that it reads well on the dark one it stands on. */
export function adaptForDark(doc: Document, win: Window): void {
  if (!doc.body) return;
  const page = parseColor(win.getComputedStyle(doc.body).backgroundColor) ?? FALLBACK_PAGE;
  const elements = [...doc.body.querySelectorAll<HTMLElement>("*")].slice(0, MOST_ELEMENTS);
  const grounds = new Grounds(win, page);

  darkenBackgrounds(elements, grounds);
  lightenTexts([doc.body, ...elements], win, grounds);
  for (const picture of doc.body.querySelectorAll("img")) {
    if (luminance(grounds.behind(picture)) > LIGHT_BG) continue;
    if (picture.complete) examinePicture(picture);
    else picture.addEventListener("load", () => examinePicture(picture), { once: true });
  }
}

/** What lies behind each element, from its own background and its ancestors'. */
class Grounds {
  private readonly own = new Map<Element, Rgba | null>();
  private readonly composed = new Map<Element, Rgba>();

  constructor(
    private readonly win: Window,
    readonly page: Rgba,
  ) {}

  of(element: Element): Rgba | null {
    let colour = this.own.get(element);
    if (colour === undefined) {
      colour =
        visible(this.win.getComputedStyle(element).backgroundColor) ??
        visible(element.getAttribute("bgcolor"));
      this.own.set(element, colour);
    }
    return colour;
  }

  replace(element: Element, colour: Rgba): void {
    this.own.set(element, colour);
  }

  /** Only for use once every background has its final colour. */
  behind(element: Element): Rgba {
    const known = this.composed.get(element);
    if (known) return known;
    const own = this.of(element);
    const parent = element.parentElement;
    const covered = own !== null && own.a >= 0.99;
    const below =
      covered || !parent || element === element.ownerDocument.body ? this.page : this.behind(parent);
    const colour = own ? over(own, below) : below;
    this.composed.set(element, colour);
    return colour;
  }
}

function visible(text: string | null): Rgba | null {
  const colour = parseColor(text);
  return colour && colour.a > 0.05 ? colour : null;
}

const skipped = (element: Element) => SKIP.has(element.tagName.toUpperCase());

function darkenBackgrounds(elements: HTMLElement[], grounds: Grounds): void {
  // Every background is read before the first is changed: mixing the two makes the page restyle itself each time.
  const glaring = elements.flatMap((element) => {
    if (skipped(element) || element.dataset.nuveloDark) return [];
    const own = grounds.of(element);
    if (!own || own.a < 0.5) return [];
    const shown = over(own, grounds.page);
    return luminance(shown) > LIGHT_BG ? [{ element, shown }] : [];
  });
  for (const { element, shown } of glaring) {
    const dark = darkenBackground(shown, grounds.page);
    recolour(element, "background-color", dark);
    element.dataset.nuveloDark = "bg";
    grounds.replace(element, dark);
  }
}

function lightenTexts(elements: HTMLElement[], win: Window, grounds: Grounds): void {
  // Here, too, everything is read before anything is changed.
  const dark = elements.flatMap((element) => {
    if (skipped(element) || !hasOwnText(element)) return [];
    const colour = parseColor(win.getComputedStyle(element).color);
    const readable = colour && readableOn(colour, grounds.behind(element));
    return readable ? [{ element, readable }] : [];
  });
  for (const { element, readable } of dark) {
    recolour(element, "color", readable);
    element.dataset.nuveloDark = "fg";
  }
}

function hasOwnText(element: Element): boolean {
  for (const node of element.childNodes) {
    if (node.nodeType === Node.TEXT_NODE && node.nodeValue?.trim()) return true;
  }
  return false;
}

/** Puts a white plate under dark artwork on a transparent ground. */
function examinePicture(picture: HTMLImageElement): void {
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
