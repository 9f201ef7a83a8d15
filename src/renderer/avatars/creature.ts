import { avatarKey, pickIndex, pickTwoColours } from "./hash";
import type { AvatarInput } from "./pictures";
import { circle, ellipse, path, rect, svgImage } from "./svg";

const X = 50;
const Y = 56;
const R = 30;
const INK = "#1C1830";
const WHITE = "#fff";

/** Positions are relative to the creature's centre, in units of its radius. */
const x = (units: number) => X + units * R;
const y = (units: number) => Y + units * R;
const line = (d: string) =>
  path(d, "none", {
    stroke: INK,
    "stroke-width": 2.5,
    "stroke-linecap": "round",
    "stroke-linejoin": "round",
  });

const SIDES = [-1, 1] as const;
const drawBothSides = (draw: (side: -1 | 1) => string) => SIDES.map(draw).join("");

type Point = [x: number, y: number];

const triangle = (a: Point, b: Point, c: Point, colour: string) =>
  path(`M${[a, b, c].map(([px, py]) => `${x(px)} ${y(py)}`).join("L")}Z`, colour);

const antenna = (from: number, to: number, colour: string) =>
  path(`M${x(from)} ${y(-0.8)}L${x(to)} ${y(-1.5)}`, "none", {
    stroke: colour,
    "stroke-width": 3,
    "stroke-linecap": "round",
  }) + circle(x(to), y(-1.5), 4.5, colour);

/** What a creature has on its head: ears, horns, antennae or nothing. */
const HEAD_PARTS: ((colour: string) => string)[] = [
  () => "",
  (c) => drawBothSides((s) => triangle([s, -0.5], [0.75 * s, -1.35], [0.2 * s, -0.85], c)),
  (c) => drawBothSides((s) => circle(x(0.75 * s), y(-0.85), 0.32 * R, c)),
  (c) => antenna(0, 0, c),
  (c) => drawBothSides((s) => antenna(0.4 * s, 0.56 * s, c)),
  (c) => drawBothSides((s) => triangle([0.7 * s, -0.6], [0.95 * s, -1.45], [0.3 * s, -0.9], c)),
  (c) =>
    [-0.35, 0, 0.35].map((at) => triangle([at - 0.18, -0.85], [at, -1.35], [at + 0.18, -0.85], c)).join(""),
  (c) =>
    drawBothSides((s) =>
      ellipse(x(0.45 * s), y(-1.25), 0.2 * R, 0.55 * R, c, {
        transform: `rotate(${11 * s} ${x(0.45 * s)} ${y(-1.25)})`,
      }),
    ),
];

const arc = (to: number, height: number) => `A${R} ${R} 0 0 1 ${x(to)} ${y(height)}`;

const BODIES: ((colour: string) => string)[] = [
  (c) => circle(X, Y, R, c),
  (c) => rect(x(-1), y(-1), 2 * R, 2 * R, c, { rx: 0.45 * R }),
  (c) => ellipse(X, Y, 0.82 * R, 1.12 * R, c),
  (c) => ellipse(X, y(0.1), 1.18 * R, 0.88 * R, c),
  (c) =>
    path(
      `M${x(-1)} ${y(0)}C${x(-1)} ${y(-1.3)} ${x(1.2)} ${y(-1.1)} ${x(1)} ${y(0.1)}` +
        `C${x(0.9)} ${y(1.2)} ${x(-1.1)} ${y(1.1)} ${x(-1)} ${y(0)}Z`,
      c,
    ),
  (c) =>
    path(
      `M${x(-1)} ${y(0.2)}${arc(1, 0.2)}V${y(0.7)}Q${x(1)} ${y(1)} ${x(0.7)} ${y(1)}` +
        `H${x(-0.7)}Q${x(-1)} ${y(1)} ${x(-1)} ${y(0.7)}Z`,
      c,
    ),
  (c) => circle(X, y(-0.35), 0.7 * R, c) + circle(X, y(0.3), R, c),
  (c) => {
    const scallops = [0.5, 0, -0.5, -1].map((end) => `Q${x(end + 0.25)} ${y(0.7)} ${x(end)} ${y(1)}`);
    return path(`M${x(-1)} ${y(0)}${arc(1, 0)}V${y(1)}${scallops.join("")}Z`, c);
  },
];

const EYE_Y = y(-0.15);
const EYE_X = 0.38 * R;
const eyes = (draw: (at: number) => string) => drawBothSides((s) => draw(X + s * EYE_X));

const EYES: (() => string)[] = [
  () => eyes((at) => circle(at, EYE_Y, 3, INK)),
  () => eyes((at) => circle(at, EYE_Y, 6.5, WHITE) + circle(at + 1.2, EYE_Y + 1, 3, INK)),
  () => eyes((at) => line(`M${at - 4} ${EYE_Y}H${at + 4}`)),
  () => circle(X, EYE_Y, 8, WHITE) + circle(X, EYE_Y + 1, 4, INK),
  () => eyes((at) => circle(at, EYE_Y + 2, 2.6, INK)) + circle(X, EYE_Y - 3, 2.6, INK),
  () => drawBothSides((s) => circle(X + s * 1.35 * EYE_X, EYE_Y, 3, INK)),
  () =>
    eyes(
      (at) =>
        circle(at, EYE_Y, 5.5, "none", { stroke: INK, "stroke-width": 2.5 }) + circle(at, EYE_Y, 2, INK),
    ) + line(`M${X - EYE_X + 5.5} ${EYE_Y}H${X + EYE_X - 5.5}`),
  () => eyes((at) => line(`M${at - 4} ${EYE_Y + 2}Q${at} ${EYE_Y - 4} ${at + 4} ${EYE_Y + 2}`)),
];

const MOUTH_Y = y(0.25);
const smile = (width: number) =>
  line(`M${X - width / 2} ${MOUTH_Y}Q${X} ${MOUTH_Y + width / 2} ${X + width / 2} ${MOUTH_Y}`);

const MOUTHS: (() => string)[] = [
  () => smile(12),
  () => circle(X, MOUTH_Y, 3.5, INK),
  () => line(`M${X - 5} ${MOUTH_Y}H${X + 5}`),
  () =>
    path(`M${X - 6} ${MOUTH_Y - 2}H${X + 6}A6 6 0 0 1 ${X - 6} ${MOUTH_Y - 2}Z`, INK) +
    circle(X, MOUTH_Y + 1.4, 2.2, "#E86A8A"),
  () => rect(X - 6, MOUTH_Y - 2.25, 12, 4.5, WHITE, { stroke: INK, "stroke-width": 2 }),
  () => line(`M${X - 7} ${MOUTH_Y}q3.5 -4 7 0t7 0`),
  () => smile(6),
  () =>
    drawBothSides((s) => circle(X + s * 1.2 * EYE_X, MOUTH_Y - 2, 3.5, "rgba(255,120,150,.6)")) + smile(6),
];

function bellySpot(size: number): string {
  if (size === 0) return "";
  return ellipse(X, y(0.45), R * (0.25 + 0.1 * size), 0.3 * R, WHITE, { "fill-opacity": 0.28 });
}

/** A small character assembled from parts chosen by the address. */
export function creatureSvg({ email, initials, dark }: AvatarInput): string {
  const key = avatarKey(email);
  // Each choice has its own seed, so that the parts vary independently.
  const [bodyColour, earColour] = pickTwoColours(key, 31);
  return svgImage(
    initials,
    rect(0, 0, 100, 100, dark ? "#2C2840" : "#F1EEF9") +
      HEAD_PARTS[pickIndex(key, 33, 8)]!(earColour) +
      BODIES[pickIndex(key, 32, 8)]!(bodyColour) +
      bellySpot(pickIndex(key, 36, 4)) +
      EYES[pickIndex(key, 34, 8)]!() +
      MOUTHS[pickIndex(key, 35, 8)]!(),
  );
}
