import { blendOver, parseColor, type Rgba } from "./colours";

/** A colour in a computed gradient. */
export const COLOUR_STOP = /\b(?:rgba?|color|(?:ok)?l(?:ab|ch))\([^()]*\)/g;

let pixelContext: OffscreenCanvasRenderingContext2D | undefined;

/** A colour from a computed style. Those in other colour spaces, such as `oklch()`, are converted by drawing them. */
export function computedColour(text: string): Rgba | null {
  if (!text || text.startsWith("rgb")) return parseColor(text);
  pixelContext ??= new OffscreenCanvas(1, 1).getContext("2d", { willReadFrequently: true })!;
  pixelContext.clearRect(0, 0, 1, 1);
  pixelContext.fillStyle = text;
  pixelContext.fillRect(0, 0, 1, 1);
  const [r = 0, g = 0, b = 0, alpha = 0] = pixelContext.getImageData(0, 0, 1, 1).data;
  return { r, g, b, a: alpha / 255 };
}

/** Works out the colour behind each element from its own background and its ancestors'. */
export class Backgrounds {
  private readonly ownColours = new Map<Element, Rgba | null>();
  private readonly images = new Map<Element, string>();
  private readonly coloursBehind = new Map<Element, Rgba>();

  constructor(
    private readonly win: Window,
    readonly pageColour: Rgba,
  ) {}

  colourOf(element: Element): Rgba | null {
    let colour = this.ownColours.get(element);
    if (colour === undefined) {
      colour = visibleColour(this.win.getComputedStyle(element).backgroundColor);
      this.ownColours.set(element, colour);
    }
    return colour;
  }

  /** Whether the element's own colour hides everything behind it. */
  isOpaque(element: Element): boolean {
    return (this.colourOf(element)?.a ?? 0) >= 0.99;
  }

  imageOf(element: Element): string {
    let image = this.images.get(element);
    if (image === undefined) {
      image = this.win.getComputedStyle(element).backgroundImage;
      this.images.set(element, image);
    }
    return image;
  }

  /** Empty if there is no gradient, or if it fills the letters rather than the background. */
  gradientOf(element: Element): string {
    const image = this.imageOf(element);
    return image.includes("gradient(") && this.win.getComputedStyle(element).backgroundClip !== "text"
      ? image
      : "";
  }

  replaceColour(element: Element, colour: Rgba): void {
    this.ownColours.set(element, colour);
  }

  replaceImage(element: Element, image: string): void {
    this.images.set(element, image);
  }

  /** Only for use once every background has its final colour. A gradient counts as the average of its colours. */
  colourBehind(element: Element): Rgba {
    const known = this.coloursBehind.get(element);
    if (known) return known;
    const own = this.colourOf(element);
    const parent = element.parentElement;
    const isLowest = this.isOpaque(element) || !parent || element === element.ownerDocument.body;
    const below = isLowest ? this.pageColour : this.colourBehind(parent);
    const colour = averageOn(this.gradientOf(element), own ? blendOver(own, below) : below);
    this.coloursBehind.set(element, colour);
    return colour;
  }
}

function visibleColour(text: string): Rgba | null {
  const colour = computedColour(text);
  return colour && colour.a > 0.05 ? colour : null;
}

function averageOn(gradient: string, ground: Rgba): Rgba {
  const stops = (gradient.match(COLOUR_STOP) ?? []).map((stop) =>
    blendOver(computedColour(stop) ?? ground, ground),
  );
  if (stops.length === 0) return ground;
  const mean = (channel: "r" | "g" | "b") =>
    stops.reduce((sum, stop) => sum + stop[channel], 0) / stops.length;
  return { r: mean("r"), g: mean("g"), b: mean("b"), a: 1 };
}
