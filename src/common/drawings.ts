/** So many parts are drawn in a moment. */
const MOST_PARTS = 100_000;

/** What is drawn anew wherever it is named, or again and again. */
const REPEATED = /<(?:[\w.-]+:)?(?:use|pattern|mask|clipPath|filter|animate\w*|set)\b/g;
/** What can hold another drawing or be drawn at each point of a line, and ways to write any of this out of sight. */
const UNKNOWN =
  /<(?:[\w.-]+:)?(?:image|feImage|foreignObject|marker)\b|\bdata:|<!ENTITY\s+\S+\s+(?!["']https?:[\w.:/#-]*["'])|[\x00-\x08\x0e-\x1f]/;

/**
 * Whether an SVG drawing could take the window for hours, and all memory: a few lines are enough where ten of each part
 * make up the next. `svg` has a character for each byte.
 */
export function isEndlessDrawing(svg: string): boolean {
  const parts = svg.split("<").length;
  const levels = Math.min(1 + (svg.match(REPEATED)?.length ?? 0), parts / Math.E);
  // The most there can be: each level has an equal share of the parts, and repeats all of the level below.
  return (parts / levels) ** levels > MOST_PARTS || UNKNOWN.test(svg);
}
