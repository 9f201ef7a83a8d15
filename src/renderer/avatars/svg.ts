import { escapeHtml } from "../../common/escapeHtml";

/** Helpers that write SVG markup for a box of 100 × 100 units. */

type Attributes = Record<string, string | number | undefined>;

const round = (value: string | number) => (typeof value === "number" ? Math.round(value * 100) / 100 : value);

export function element(name: string, attributes: Attributes, content = ""): string {
  const list = Object.entries(attributes)
    .filter(([, value]) => value !== undefined)
    .map(([key, value]) => ` ${key}="${escapeHtml(String(round(value!)))}"`);
  return `<${name}${list.join("")}>${content}</${name}>`;
}

export const circle = (cx: number, cy: number, r: number, fill: string, more: Attributes = {}) =>
  element("circle", { cx, cy, r, fill, ...more });

export const ellipse = (
  cx: number,
  cy: number,
  rx: number,
  ry: number,
  fill: string,
  more: Attributes = {},
) => element("ellipse", { cx, cy, rx, ry, fill, ...more });

export const rect = (
  x: number,
  y: number,
  width: number,
  height: number,
  fill: string,
  more: Attributes = {},
) => element("rect", { x, y, width, height, fill, ...more });

export const path = (d: string, fill: string, more: Attributes = {}) =>
  element("path", { d: d.replace(/-?\d+\.\d{3,}/g, (n) => String(round(Number(n)))), fill, ...more });

export function svgImage(label: string, content: string): string {
  return element(
    "svg",
    {
      xmlns: "http://www.w3.org/2000/svg",
      viewBox: "0 0 100 100",
      width: "100%",
      height: "100%",
      role: "img",
      "aria-label": label,
    },
    content,
  );
}

export const SANS = "'Segoe UI', system-ui, 'Noto Sans Thai', sans-serif";

interface LetterOptions {
  size?: number;
  y?: number;
  fill?: string;
  family?: string;
  weight?: number;
  italic?: boolean;
  shadow?: boolean;
}

/** Letters centred in the box, with a soft shadow. */
export function centredText(letters: string, options: LetterOptions = {}): string {
  const {
    size = 38,
    y = 52,
    fill = "#fff",
    family = SANS,
    weight = 700,
    italic = false,
    shadow = true,
  } = options;
  const draw = (at: number, colour: string) =>
    element(
      "text",
      {
        x: 50,
        y: at,
        "text-anchor": "middle",
        "dominant-baseline": "central",
        "font-family": family,
        "font-weight": weight,
        "font-size": size,
        "font-style": italic ? "italic" : undefined,
        fill: colour,
      },
      escapeHtml(letters),
    );
  return (shadow ? draw(y + 1.5, "rgba(0,0,0,.22)") : "") + draw(y, fill);
}
