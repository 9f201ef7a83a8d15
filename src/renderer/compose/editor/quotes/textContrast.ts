import { Backgrounds, COLOUR_STOP, computedColour } from "../../../mailHtml/backgrounds";
import { blendOver, type Rgba, WHITE } from "../../../mailHtml/colours";
import { openFrames } from "../../../mailHtml/mailFrames";

/** Of 255, in at least one of red, green and blue. Nobody can read paler text. */
const DIFFERENCE_MIN = 9;

/** Whatever is less opaque lets text through. */
const OPAQUE_MIN = 0.9;

const differ = (a: Rgba, b: Rgba) =>
  Math.max(Math.abs(a.r - b.r), Math.abs(a.g - b.g), Math.abs(a.b - b.b)) >= DIFFERENCE_MIN;

/** Tells whether text stands out from what is behind it. */
export class TextContrast {
  private readonly backgrounds: Backgrounds;
  private readonly translucent: Element[];
  /** On a dark page, the reader gives all text a readable colour. */
  private readonly isDark = openFrames().some(({ dataset }) => dataset.dark === "adapted");

  constructor(doc: Document) {
    this.backgrounds = new Backgrounds(doc.defaultView!, WHITE);
    this.translucent = [...doc.body.querySelectorAll("*")].filter(
      (element) => getComputedStyle(element).opacity !== "1",
    );
  }

  /** Whether an element's text stands out from its own background, or from that of an element behind it. */
  standsOut(element: Element, ground = element): boolean {
    const inks = this.inksOf(element);
    // Here, the background fills the letters instead.
    if (getComputedStyle(ground).backgroundClip === "text") return this.opacityOf(element) > 0;
    if (this.isDark || this.hasUnknownColours(ground)) return inks.some(({ a }) => a > 0);
    const colour = this.backgrounds.colourBehind(ground);
    return inks.some((ink) => differ(blendOver(ink, colour), colour));
  }

  /** The colours of the letters, their outlines and their shadows. */
  private inksOf(element: Element): Rgba[] {
    const style = getComputedStyle(element);
    const { webkitTextFillColor, webkitTextStrokeColor, webkitTextStrokeWidth, textShadow } = style;
    const inks = [webkitTextFillColor, ...(textShadow.match(COLOUR_STOP) ?? [])];
    if (webkitTextStrokeWidth !== "0px") inks.push(webkitTextStrokeColor);
    const opacity = this.opacityOf(element);
    return inks.map((ink) => {
      const colour = computedColour(ink)!;
      return { ...colour, a: colour.a * opacity };
    });
  }

  /** Whether there is anything but text to see of an element itself. */
  isPainted(element: Element): boolean {
    const { backgrounds } = this;
    return (
      element.localName === "img" ||
      backgrounds.colourOf(element) !== null ||
      backgrounds.imageOf(element) !== "none"
    );
  }

  /** Whether nothing can be seen through an element. */
  isOpaque(element: Element): boolean {
    const alpha =
      this.backgrounds.imageOf(element) === "none" ? (this.backgrounds.colourOf(element)?.a ?? 0) : 1;
    return alpha * this.opacityOf(element) >= OPAQUE_MIN;
  }

  private opacityOf(element: Element): number {
    return this.translucent
      .filter((each) => each.contains(element))
      .reduce((product, each) => product * Number(getComputedStyle(each).opacity), 1);
  }

  private hasUnknownColours(ground: Element): boolean {
    const image = this.backgrounds.imageOf(ground);
    const isGradient = new Set(image.match(COLOUR_STOP)).size > 1;
    return ground.localName === "img" || image.includes("url(") || isGradient;
  }
}
