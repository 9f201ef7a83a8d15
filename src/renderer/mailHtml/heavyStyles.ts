/**
 * Removes styles that can hang the window and that ordinary mail hardly uses. It needn't find them all: the watchdog
 * replaces a page that hangs.
 */

const OVERRIDDEN = {
  // Nested blurs stall the process that paints the whole window, where a hang is hard to trace to its mail.
  filter: "none",
  "backdrop-filter": "none",
  // This isn't heavy, but the layout doesn't tell which text it hides (`seenContent.ts`).
  mask: "none",
};

/** Important rules in the first layer override even the important rules of the mail's own style sheets. */
export const OVERRIDES_CSS = `@layer nuvelo { * { ${Object.entries(OVERRIDDEN)
  .map(([name, value]) => `${name}: ${value} !important;`)
  .join(" ")} } }`;

/** Names with escaped letters count, too. */
const MAY_BE_OVERRIDDEN = /shadow|filter|mask|svg|\\/i;

/** These selectors make the browser scan each element's siblings or descendants again for every rule. */
const HEAVY_SELECTOR = /~(?!=)|:has\(| of /;
const MAY_HAVE_HEAVY_SELECTOR = /~(?!=)|has\(|\bof\b|\\/i;

/** Removes heavy inline styles, which no style sheet can override, and rules that cost too much. */
export function removeHeavyStyles(body: HTMLElement): void {
  for (const element of body.querySelectorAll("style")) {
    element.textContent = withoutHeavyValues(withoutHeavyRules(element.textContent));
  }
  for (const element of body.querySelectorAll<HTMLElement>("[style]")) {
    if (!MAY_BE_OVERRIDDEN.test(element.getAttribute("style")!)) continue;
    for (const name of Object.keys(OVERRIDDEN)) element.style.removeProperty(name);
    element.setAttribute("style", withoutHeavyValues(element.style.cssText));
  }
}

/** SVG drawings and long lists of shadows can also take forever to draw. Hardly any mail has such styles. */
const withoutHeavyValues = (css: string) =>
  css.replace(/data:\s*image\/svg/gi, "data:").replace(/\b(?:box|text)-shadow\s*:[^;{}]{500,}/gi, "");

/** The browser crashes on rules or brackets that are nested a few thousand deep. */
const DEPTH_MAX = 100;
const COMMENT_OR_TEXT = /\/\*[\s\S]*?\*\/|"(?:\\.|[^"\\\n])*"|'(?:\\.|[^'\\\n])*'/g;

export function isCssTooDeep(css: string): boolean {
  let depth = 0;
  for (const [bracket] of css.replace(COMMENT_OR_TEXT, "").matchAll(/[{}()]/g)) {
    depth = Math.max(0, depth + (bracket === "{" || bracket === "(" ? 1 : -1));
    if (depth > DEPTH_MAX) return true;
  }
  return false;
}

function withoutHeavyRules(css: string): string {
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(css);
  const removed = removeHeavyRules(sheet, MAY_HAVE_HEAVY_SELECTOR.test(css));
  // Serialising the sheet again resolves the escapes that could hide an address.
  return removed || css.includes("\\")
    ? Array.from(sheet.cssRules, ({ cssText }) => cssText).join("\n")
    : css;
}

function removeHeavyRules(
  group: CSSStyleSheet | CSSGroupingRule | CSSStyleRule,
  mayHaveHeavySelector: boolean,
): boolean {
  let removed = false;
  for (let at = group.cssRules.length - 1; at >= 0; at--) {
    const rule = group.cssRules[at]!;
    // Each level of nested rules can multiply the matching work. Hardly any mail program supports them.
    const isNested = group instanceof CSSStyleRule;
    const isHeavy =
      mayHaveHeavySelector && rule instanceof CSSStyleRule && HEAVY_SELECTOR.test(rule.selectorText);
    if (isNested || isHeavy) {
      group.deleteRule(at);
      removed = true;
    } else if (rule instanceof CSSStyleRule || rule instanceof CSSGroupingRule) {
      removed = removeHeavyRules(rule, mayHaveHeavySelector) || removed;
    }
  }
  return removed;
}
