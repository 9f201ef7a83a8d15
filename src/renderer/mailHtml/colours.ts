import names from "color-name";

export interface Rgba {
  r: number;
  g: number;
  b: number;
  a: number;
}

/** Hue in degrees; saturation and lightness 0 to 1. */
interface Hsl {
  h: number;
  s: number;
  l: number;
}

const CONTRAST_MIN = 4.5;

export const WHITE: Rgba = { r: 255, g: 255, b: 255, a: 1 };
export const BLACK: Rgba = { r: 0, g: 0, b: 0, a: 1 };
const RGB_FUNCTION = /^rgba?\(\s*([\d.]+)[\s,]+([\d.]+)[\s,]+([\d.]+)(?:[\s,/]+([\d.]+)(%?))?\s*\)$/;

const clamp = (value: number, low: number, high: number) => Math.min(high, Math.max(low, value));

export function parseColor(text: string | null | undefined): Rgba | null {
  const colour = (text ?? "").trim().toLowerCase();
  if (!colour) return null;
  if (colour === "transparent") return { r: 0, g: 0, b: 0, a: 0 };
  if (colour.startsWith("#")) return parseHex(colour.slice(1));
  const named = Object.hasOwn(names, colour) && names[colour as keyof typeof names];
  if (named) return { r: named[0], g: named[1], b: named[2], a: 1 };

  const parts = RGB_FUNCTION.exec(colour);
  if (!parts) return null;
  const [r, g, b, opacity] = parts.slice(1, 5).map(Number) as [number, number, number, number];
  if ([r, g, b].some(Number.isNaN)) return null;
  if (parts[4] === undefined) return { r, g, b, a: 1 };
  return Number.isNaN(opacity) ? null : { r, g, b, a: parts[5] ? opacity / 100 : opacity };
}

function parseHex(digits: string): Rgba | null {
  if (!/^[0-9a-f]{3,8}$/.test(digits)) return null;
  const full = digits.length <= 4 ? digits.replace(/./g, "$&$&") : digits;
  if (full.length !== 6 && full.length !== 8) return null;
  const pair = (at: number) => Number.parseInt(full.slice(at, at + 2), 16);
  return { r: pair(0), g: pair(2), b: pair(4), a: full.length === 8 ? pair(6) / 255 : 1 };
}

export function toCss({ r, g, b, a }: Rgba): string {
  return a === 1 ? `rgb(${r}, ${g}, ${b})` : `rgba(${r}, ${g}, ${b}, ${a})`;
}

export function luminance({ r, g, b }: Rgba): number {
  const linear = (channel: number) => {
    const c = channel / 255;
    return c <= 0.04045 ? c / 12.92 : ((c + 0.055) / 1.055) ** 2.4;
  };
  return 0.2126 * linear(r) + 0.7152 * linear(g) + 0.0722 * linear(b);
}

export function contrast(a: Rgba, b: Rgba): number {
  const [dark, light] = [luminance(a), luminance(b)].sort((x, y) => x - y) as [number, number];
  return (light + 0.05) / (dark + 0.05);
}

/** The result of blending one colour over another. */
export function blendOver(top: Rgba, bottom: Rgba): Rgba {
  if (top.a === 1) return top;
  const a = top.a + bottom.a * (1 - top.a);
  if (a === 0) return { r: 0, g: 0, b: 0, a: 0 };
  const mix = (t: number, b: number) => (t * top.a + b * bottom.a * (1 - top.a)) / a;
  return { r: mix(top.r, bottom.r), g: mix(top.g, bottom.g), b: mix(top.b, bottom.b), a };
}

export function toHsl(colour: Rgba): Hsl {
  const [r, g, b] = [colour.r / 255, colour.g / 255, colour.b / 255];
  const high = Math.max(r, g, b);
  const low = Math.min(r, g, b);
  const l = (high + low) / 2;
  const spread = high - low;
  if (spread === 0) return { h: 0, s: 0, l };
  const s = spread / (1 - Math.abs(2 * l - 1));
  const sixth =
    high === r ? ((g - b) / spread + 6) % 6 : high === g ? (b - r) / spread + 2 : (r - g) / spread + 4;
  return { h: sixth * 60, s, l };
}

/** Rounds to whole channel values, since the page can't draw finer ones. */
function fromHsl({ h, s, l }: Hsl): Rgba {
  const reach = s * Math.min(l, 1 - l);
  const channel = (offset: number) => {
    const k = (offset + h / 30) % 12;
    return Math.round(255 * (l - reach * clamp(Math.min(k - 3, 9 - k), -1, 1)));
  };
  return { r: channel(0), g: channel(8), b: channel(4), a: 1 };
}

/** A readable colour of the same hue for text on a background; null when the text is readable as it is. */
export function readableOn(text: Rgba, background: Rgba, min = CONTRAST_MIN): Rgba | null {
  const seen = blendOver(text, background);
  if (contrast(seen, background) >= min) return null;

  const { h, s, l } = toHsl(seen);
  const lighten = luminance(background) < 0.4;
  let lightness = lighten ? Math.max(l, 1 - l) : Math.min(l, 1 - l);
  for (let step = 0; step <= 60; step++) {
    const colour = fromHsl({ h, s, l: lightness });
    if (contrast(colour, background) >= min) return colour;
    if (lightness === (lighten ? 1 : 0)) break;
    lightness = clamp(lightness + (lighten ? 0.02 : -0.02), 0, 1);
  }
  return lighten ? WHITE : BLACK;
}

/** A bright background's counterpart on a dark page; white and near-white become the page itself. */
export function darkenBackground(background: Rgba, page: Rgba): Rgba {
  const { h, s, l } = toHsl(background);
  if (l > 0.9 && s < 0.35) return { ...page, a: 1 };
  return fromHsl({ h, s: s * 0.55, l: clamp(1 - l, 0.14, 0.3) });
}

const TRANSPARENT_BELOW = 40;

/**
 * Whether a picture is dark artwork on a transparent background. It would vanish on a dark page without a white plate
 * (background) behind it.
 */
export function needsPlate(pixels: ArrayLike<number>): boolean {
  let transparent = 0;
  let opaque = 0;
  let light = 0;
  for (let at = 0; at + 3 < pixels.length; at += 4) {
    if (pixels[at + 3]! < TRANSPARENT_BELOW) transparent++;
    else {
      opaque++;
      light += luminance({ r: pixels[at]!, g: pixels[at + 1]!, b: pixels[at + 2]!, a: 1 });
    }
  }
  return opaque > 0 && transparent / (transparent + opaque) > 0.05 && light / opaque < 0.3;
}
