import { isCssTooDeep } from "../../mailHtml/heavyStyles";

/**
 * A letter has no style sheets, but those of quoted mail decide how that mail looked. They are only parsed
 * here, never applied by the browser, since hostile ones could keep it busy for minutes.
 */

/** What controls an element's visibility, line breaks, gaps and colours, and a picture's size. */
const PROPERTIES =
  `display visibility opacity overflow-x overflow-y width height max-width max-height font-size
  color background-color list-style-type padding-left padding-right margin-left margin-right float`.split(
    /\s+/,
  );
/** The editor would read the margin of these as an indent. */
const INDENTED = "div, p, h1, h2, h3, h4, h5, h6";
/** Quoted mail is read as it looks in a window of this width. */
const WINDOW_PX = 800;
/** The time limit; ordinary mail needs a fraction of it. Once it is up, the weakest rules are skipped. */
const TIMEOUT_MS = 1000;
/** Up to eight names, classes, ids and attributes, as descendants, children or neighbours. */
const SIMPLE_SELECTOR = /^(?:[\w.#*"=^$[\]-]+(?: [>+] | |$)){1,8}$/;

interface Rule {
  selector: string;
  specificity: number;
  style: CSSStyleDeclaration;
}

/** Writes the properties that matter from the style sheets onto the elements, in the order of the cascade. */
export function inlineSheetStyles(page: Document): void {
  // Within SVG or MathML, an element of this name isn't an HTML style sheet.
  const sheets = [...page.querySelectorAll("style")].filter((element) => element instanceof HTMLStyleElement);
  if (sheets.length === 0) return;
  const strongestFirst = sheets
    .filter(({ media, textContent }) => appliesInWindow(media) && !isCssTooDeep(textContent))
    .flatMap(({ textContent }) => {
      const sheet = new CSSStyleSheet();
      sheet.replaceSync(textContent);
      return rulesOf(sheet);
    })
    .sort((a, b) => a.specificity - b.specificity)
    .reverse();
  const writersElements = beforeQuote(page, sheets[0]!);
  const end = performance.now() + TIMEOUT_MS;
  for (const { selector, style } of strongestFirst) {
    if (performance.now() > end) return;
    for (const element of page.querySelectorAll<HTMLElement>(selector)) {
      if (!writersElements.has(element)) addMissingStyles(style, element);
    }
  }
}

/** The writer's own elements, up to the quote that a style sheet came with. */
function beforeQuote(page: Document, sheet: Element): Set<Element> {
  const all = [...page.querySelectorAll("*")];
  const quote = all
    .slice(0, all.indexOf(sheet))
    .findLastIndex((element) => element.matches("body > blockquote"));
  return new Set(all.slice(0, quote + 1));
}

function rulesOf({ cssRules }: CSSStyleSheet | CSSMediaRule): Rule[] {
  return [...cssRules].flatMap((rule) => {
    if (rule instanceof CSSMediaRule) return appliesInWindow(rule.conditionText) ? rulesOf(rule) : [];
    if (!(rule instanceof CSSStyleRule)) return [];
    const { selectorText, style } = rule;
    if (!PROPERTIES.some((name) => style.getPropertyValue(name))) return [];
    return simpleSelectors(selectorText).map((selector) => ({
      selector,
      specificity: specificityOf(selector),
      style,
    }));
  });
}

function simpleSelectors(list: string): string[] {
  // A comma within brackets doesn't end a selector.
  return list
    .replace(/\([^()]*\)/g, "()")
    .split(", ")
    .filter((selector) => SIMPLE_SELECTOR.test(selector) && CSS.supports(`selector(${selector})`));
}

function appliesInWindow(media: string): boolean {
  const holds = (condition: string) => {
    const [, bound, px] = /^\((min|max)-(?:device-)?width: ?(\d+)px\)$/.exec(condition) ?? [];
    if (bound) return bound === "min" ? WINDOW_PX >= Number(px) : WINDOW_PX <= Number(px);
    return /^(?:|all|(?:only )?screen)$/.test(condition);
  };
  return media.split(",").some((query) => query.trim().split(" and ").every(holds));
}

function specificityOf(selector: string): number {
  const count = (pattern: RegExp) => selector.replace(/"[^"]*"/g, "").match(pattern)?.length ?? 0;
  return count(/#/g) * 10_000 + count(/[.[]/g) * 100 + count(/(?:^| )[a-z]/gi);
}

function addMissingStyles(rule: CSSStyleDeclaration, element: HTMLElement): void {
  const own = element.style;
  for (const name of PROPERTIES) {
    const value = rule.getPropertyValue(name);
    if (!value || (name === "margin-left" && element.matches(INDENTED))) continue;
    const priority = rule.getPropertyPriority(name);
    const wins = !own.getPropertyValue(name) || (priority && !own.getPropertyPriority(name));
    if (wins) own.setProperty(name, value, priority);
  }
}
