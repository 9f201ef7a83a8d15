/** This many parts can be drawn almost instantly. */
const PARTS_MAX = 100_000;

/** Elements that are redrawn wherever they are referenced, or repeatedly. */
const REPEATING_ELEMENTS = /<(?:[\w.-]+:)?(?:use|pattern|mask|clipPath|filter|animate\w*|set)\b/g;
/**
 * Elements whose cost the text doesn't show (embedded drawings, markers at every point of a path), and ways to hide
 * such elements.
 */
const HIDDEN_COST =
  /<(?:[\w.-]+:)?(?:image|feImage|foreignObject|marker)\b|\bdata:|<!ENTITY\s+\S+\s+(?!["']https?:[\w.:/#-]*["'])|[\x00-\x08\x0e-\x1f]/;

/**
 * Whether an SVG could block the window for hours and use up all memory. A few lines are enough when each
 * part consists of ten copies of the previous one. `svg` has one character per byte.
 */
export function isSvgBomb(svg: string): boolean {
  const parts = svg.split("<").length;
  const levels = Math.min(1 + (svg.match(REPEATING_ELEMENTS)?.length ?? 0), parts / Math.E);
  // The worst case: each level has an equal share of the parts and repeats the whole level below.
  return (parts / levels) ** levels > PARTS_MAX || HIDDEN_COST.test(svg);
}
