import { averageOn, COLOUR_STOP, computedColour } from "./backgrounds";
import { BLACK, blendOver, type Rgba, WHITE } from "./colours";

/** Where a picture is blocked, the reader has given the text a readable colour. */
const PICTURE = /url\("[^"]/;

type Side = "top" | "right" | "bottom" | "left";

/** What decides whether an element's text can be read, and whether it hides other text. */
export interface Look {
  ink: Rgba;
  /** The colour of a background that fills only the letters. */
  letters: Rgba | null;
  background: Rgba;
  /** A gradient or picture that is drawn on the background. */
  image: string;
  /** Whether that has a picture, whose colours aren't known. */
  hasPicture: boolean;
  borders: Record<Side, number>;
  /** Including that of the elements around it. */
  opacity: number;
  /** Whether something here or around it lies over something else. */
  collides: boolean;
  /** How much of what is behind the element its own background or picture hides. */
  cover: number;
  /** The colour of a shadow around the letters. */
  shadow: Rgba | null;
  /** Whether the letters are upside down or mirrored, so that a 6 may be a 9. */
  isTurned: boolean;
  /** The transforms of the element and those around it. */
  matrix: DOMMatrix | null;
}

/** The looks of a mail's elements. They must not change meanwhile. */
export class Looks {
  private readonly known = new Map<Element, Look>();

  /** `colliding` are the elements in which something lies over something else. */
  constructor(
    private readonly view: Window,
    private readonly colliding: ReadonlySet<Element>,
  ) {}

  of(element: Element): Look {
    const known = this.known.get(element);
    if (known) return known;
    const style = this.view.getComputedStyle(element);
    const parent = element.parentElement && this.of(element.parentElement);
    const opacity = Number(style.opacity) * (parent?.opacity ?? 1);
    const colour = computedColour(style.backgroundColor) ?? WHITE;
    const fill = computedColour(style.webkitTextFillColor) ?? BLACK;
    const isCut = /text|content-box/.test(style.backgroundClip);
    const fillsLetters = style.backgroundClip === "text";
    const letters = fillsLetters ? averageOn(style.backgroundImage, colour) : (parent?.letters ?? null);
    const image = isCut ? "none" : style.backgroundImage;
    const stops = (image.match(COLOUR_STOP) ?? []).map((stop) => computedColour(stop)?.a ?? 1);
    const hasPicture = element.localName === "img" || PICTURE.test(image);
    const imageCover = hasPicture ? 1 : Math.max(0, ...stops);
    const own = style.transform === "none" ? null : new DOMMatrix(style.transform);
    const matrix = own && parent?.matrix ? parent.matrix.multiply(own) : (own ?? parent?.matrix ?? null);
    const look: Look = {
      ink: letters && fill.a < 1 ? blendOver(fill, letters) : fill,
      letters,
      background: isCut ? { ...colour, a: 0 } : colour,
      image,
      hasPicture,
      borders: {
        top: Number.parseFloat(style.borderTopWidth),
        right: Number.parseFloat(style.borderRightWidth),
        bottom: Number.parseFloat(style.borderBottomWidth),
        left: Number.parseFloat(style.borderLeftWidth),
      },
      opacity,
      collides: this.colliding.has(element) || (parent?.collides ?? false),
      cover: opacity * Math.max(imageCover, isCut ? 0 : colour.a),
      shadow: computedColour(style.textShadow.match(COLOUR_STOP)?.[0] ?? ""),
      isTurned: matrix !== null && (matrix.a < 0 || matrix.d < 0),
      matrix,
    };
    this.known.set(element, look);
    return look;
  }
}
