import type { MessageKey } from "../../../common/i18n/english";
import type { Translate } from "../../i18n/useT";
import { darkenBackground, parseColor, type Rgba, readableOn, toCss } from "../../mailHtml/colours";

/** The fonts, sizes and colours for writing mail, and how they are read from other programs' HTML. */

export interface Font {
  id: string;
  label?: string;
  labelKey?: MessageKey;
  stack: string;
}

export const FONT_FAMILIES: readonly Font[] = [
  { id: "sans", labelKey: "editor.font.sans", stack: "Helvetica, Arial, sans-serif" },
  { id: "serif", labelKey: "editor.font.serif", stack: "Times, 'Times New Roman', serif" },
  { id: "fixed", labelKey: "editor.font.fixed", stack: "Consolas, 'Courier New', monospace" },
  { id: "arial", label: "Arial", stack: "Arial, Helvetica, sans-serif" },
  { id: "verdana", label: "Verdana", stack: "Verdana, Geneva, sans-serif" },
  { id: "tahoma", label: "Tahoma", stack: "Tahoma, Verdana, Segoe, sans-serif" },
  { id: "trebuchet", label: "Trebuchet MS", stack: "'Trebuchet MS', Helvetica, sans-serif" },
  { id: "georgia", label: "Georgia", stack: "Georgia, 'Times New Roman', serif" },
  { id: "times", label: "Times New Roman", stack: "'Times New Roman', Times, serif" },
  { id: "garamond", label: "Garamond", stack: "Garamond, 'EB Garamond', Georgia, serif" },
  { id: "courier", label: "Courier New", stack: "'Courier New', Courier, monospace" },
  {
    id: "thai",
    labelKey: "editor.font.thai",
    stack: "'Leelawadee UI', Leelawadee, Tahoma, 'Noto Sans Thai', sans-serif",
  },
];
export const DEFAULT_FONT = FONT_FAMILIES[0]!;

export const NAMED_SIZES = [
  { id: "small", labelKey: "editor.size.small", px: 11 },
  { id: "normal", labelKey: "editor.size.normal", px: 14 },
  { id: "large", labelKey: "editor.size.large", px: 18 },
  { id: "huge", labelKey: "editor.size.huge", px: 28 },
] as const;
export const NORMAL_SIZE_PX = 14;
export const PX_SIZES = [8, 9, 10, 11, 12, 13, 14, 16, 18, 20, 24, 28, 32, 36, 48, 72] as const;

/** The font size for each value of `<font size>`. */
export const FONT_ELEMENT_SIZES: Record<string, number> = {
  1: 10,
  2: 13,
  3: 16,
  4: 18,
  5: 24,
  6: 32,
  7: 48,
};

const SIZE_KEYWORDS: Record<string, number> = {
  "xx-small": 9,
  "x-small": 10,
  small: 13,
  medium: 16,
  large: 18,
  "x-large": 24,
  "xx-large": 32,
};

/** The colours to choose from, in rows of eight. */
export const PALETTE: readonly (readonly string[])[] = [
  "000000 444444 666666 999999 cccccc eeeeee f3f3f3 ffffff",
  "ff0000 ff9900 ffff00 00ff00 00ffff 0000ff 9900ff ff00ff",
  "f4cccc fce5cd fff2cc d9ead3 d0e0e3 cfe2f3 d9d2e9 ead1dc",
  "ea9999 f9cb9c ffe599 b6d7a8 a2c4c9 9fc5e8 b4a7d6 d5a6bd",
  "e06666 f6b26b ffd966 93c47d 76a5af 6fa8dc 8e7cc3 c27ba0",
  "cc0000 e69138 f1c232 6aa84f 45818e 3d85c6 674ea7 a64d79",
  "990000 b45f06 bf9000 38761d 134f5c 0b5394 351c75 741b47",
  "660000 783f04 7f6000 274e13 0c343d 073763 20124d 4c1130",
].map((row) => row.split(" ").map((digits) => `#${digits}`));

/** Converts a CSS font size to pixels; null if it can't be converted. */
export function sizePx(value: string | null | undefined): number | null {
  const text = (value ?? "").trim().toLowerCase();
  const [, digits, unit] = /^([\d.]+)\s*(px|pt)?$/.exec(text) ?? [];
  if (digits === undefined) return SIZE_KEYWORDS[text] ?? null;
  const size = Number(digits) * (unit === "pt" ? 4 / 3 : 1);
  return Number.isFinite(size) ? Math.round(size * 10) / 10 : null;
}

/** A colour as #rrggbb; null if it is fully transparent or unknown. */
export function normalizeHex(value: string | null | undefined): string | null {
  const colour = parseColor(value);
  if (!colour || colour.a === 0) return null;
  const digits = (channel: number) => Math.min(255, Math.round(channel)).toString(16).padStart(2, "0");
  return `#${digits(colour.r)}${digits(colour.g)}${digits(colour.b)}`;
}

const plainStack = (stack: string) =>
  stack
    .toLowerCase()
    .replace(/["']/g, "")
    .replace(/\s*,\s*/g, ",")
    .trim();

export function fontByStack(value: string | null | undefined): Font | null {
  if (!value) return null;
  return FONT_FAMILIES.find(({ stack }) => plainStack(stack) === plainStack(value)) ?? null;
}

export const fontById = (id: string) => FONT_FAMILIES.find((font) => font.id === id);

export function fontLabel(font: Font, t: Translate): string {
  return font.labelKey ? t(font.labelKey) : (font.label ?? font.id);
}

/** The next larger or smaller font size that the toolbar offers. */
export function stepSize(current: number, direction: 1 | -1): number {
  return direction > 0
    ? (PX_SIZES.find((size) => size > current) ?? PX_SIZES.at(-1)!)
    : (PX_SIZES.findLast((size) => size < current) ?? PX_SIZES[0]);
}

/** The editor's background in dark mode. */
const DARK_PAGE: Rgba = { r: 30, g: 30, b: 36, a: 1 };

/** How text of this colour shows on the dark page. */
export function darkInk(colour: string): string {
  const parsed = parseColor(colour);
  return parsed ? toCss(readableOn(parsed, DARK_PAGE) ?? parsed) : colour;
}

export function darkBackground(colour: string): string {
  const parsed = parseColor(colour);
  if (!parsed) return colour;
  const brightness = (0.2126 * parsed.r + 0.7152 * parsed.g + 0.0722 * parsed.b) / 255;
  return toCss(brightness > 0.35 ? darkenBackground(parsed, DARK_PAGE) : parsed);
}
