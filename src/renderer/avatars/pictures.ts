import type { AvatarStyle } from "../../common/records/settings";
import { creatureSvg } from "./creature";
import {
  AVATAR_PALETTE,
  avatarFill,
  avatarGrid,
  avatarHash,
  avatarKey,
  pickIndex,
  pickTwoColours,
} from "./hash";
import { centredText, circle, element, path, rect, SANS, svgImage } from "./svg";

export interface AvatarInput {
  email: string;
  initials: string;
  dark: boolean;
}

const SERIF = "Georgia, 'Times New Roman', 'Noto Serif Thai', serif";

/** The fonts of the "monogram" style. */
const MONO_FONTS = [
  { family: SANS, weight: 700, size: 38 },
  { family: SERIF, weight: 700, size: 40 },
  { family: "'Segoe UI Rounded', 'Arial Rounded MT Bold', 'Segoe UI', sans-serif", weight: 800, size: 38 },
  { family: "Consolas, 'Cascadia Mono', ui-monospace, monospace", weight: 700, size: 32 },
] as const;

/** A person's avatar as SVG; null for the styles that are just letters on a plain colour. */
export function avatarSvg(style: AvatarStyle, input: AvatarInput): string | null {
  if (style === "pattern") return patternSvg(input);
  if (style === "monogram") return monogramSvg(input);
  return style === "creature" ? creatureSvg(input) : null;
}

function cells(
  grid: boolean[][],
  start: number,
  size: number,
  overlap: number,
  fill: string,
  opacity?: number,
) {
  return grid
    .flatMap((row, y) =>
      row.map((on, x) =>
        on
          ? rect(start + x * size, start + y * size, size + overlap, size + overlap, fill, {
              "fill-opacity": opacity,
            })
          : "",
      ),
    )
    .join("");
}

function patternSvg({ email, initials }: AvatarInput): string {
  const grid = avatarGrid(avatarKey(email), 6, 6, 11);
  return svgImage(
    initials,
    rect(0, 0, 100, 100, avatarFill(email)) +
      cells(grid, 0, 100 / 6, 0.5, "#fff", 0.24) +
      centredText(initials),
  );
}

/** The small picture at the corner of an avatar in the "badge" style; the avatar itself shows the initials. */
export function avatarBadgeSvg(email: string): string {
  const key = avatarKey(email);
  const [, colour] = pickTwoColours(key, 21);
  return svgImage(
    "",
    rect(0, 0, 100, 100, "#fff", { rx: 22 }) + cells(avatarGrid(key, 5, 5, 23), 8, 84 / 5, 0.4, colour),
  );
}

function shapePath(index: number): string {
  switch (index) {
    case 1:
      return "M24 0H76A24 24 0 0 1 100 24V76A24 24 0 0 1 76 100H24A24 24 0 0 1 0 76V24A24 24 0 0 1 24 0Z";
    case 2:
      return "M50 0H88A12 12 0 0 1 100 12V50A50 50 0 0 1 50 100H12A12 12 0 0 1 0 88V50A50 50 0 0 1 50 0Z";
    case 3:
      return "M12 0H50A50 50 0 0 1 100 50A50 50 0 0 1 50 100A50 50 0 0 1 0 50V12A12 12 0 0 1 12 0Z";
    case 4:
      return "M50 0L93.3 25V75L50 100L6.7 75V25Z";
    case 5:
      return "M30 4H70A30 30 0 0 1 100 34V66A30 30 0 0 1 70 96H30A30 30 0 0 1 0 66V34A30 30 0 0 1 30 4Z";
    default:
      return "M50 0A50 50 0 0 1 50 100A50 50 0 0 1 50 0Z";
  }
}

function monogramSvg({ email, initials, dark }: AvatarInput): string {
  const key = avatarKey(email);
  const font = MONO_FONTS[pickIndex(key, 51, 4)]!;
  const outlined = pickIndex(key, 52, 2) === 1;
  const colour = AVATAR_PALETTE[pickIndex(key, 53, 8)]!;
  const shape = shapePath(pickIndex(key, 54, 6));
  const dotCode = avatarHash(key, 55) & 1023;
  const ink = outlined ? colour : "#fff";
  return svgImage(
    initials,
    (outlined ? outline(shape, colour, dark ? "#1C1928" : "#FFFFFF", key) : path(shape, colour)) +
      centredText(initials, {
        ...font,
        y: 47,
        fill: ink,
        italic: font.family === SERIF && dotCode % 2 === 1,
        shadow: !outlined,
      }) +
      dots(dotCode, ink),
  );
}

/** A border inside the shape's edge: drawn twice as wide and cut off at the shape. */
function outline(shape: string, colour: string, paper: string, key: string): string {
  const clip = `m${avatarHash(key, 56).toString(36)}`;
  return (
    element("clipPath", { id: clip }, path(shape, "#000")) +
    path(shape, paper) +
    path(shape, "none", { stroke: colour, "stroke-width": 14, "clip-path": `url(#${clip})` })
  );
}

function dots(code: number, ink: string): string {
  return [0, 1, 2, 3, 4]
    .map((i) => {
      const value = (code >> (2 * i)) & 3;
      return circle(30 + 10 * i, 77, 2.2 + 0.8 * value, ink, {
        "fill-opacity": Math.min(1, 0.35 + 0.22 * value),
      });
    })
    .join("");
}
