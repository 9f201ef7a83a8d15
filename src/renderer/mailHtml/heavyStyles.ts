/**
 * With these a mail of a few kilobytes can have the browser draw for minutes, while the window stands still: text in
 * hundreds of thousands of tiny columns, letters with thousands of shadows. Mail loses little without them.
 */
const HEAVY = { columns: "auto", "text-shadow": "none" };

/** What is important in the first layer is above all that the mail's own style sheets call important. */
export const LIGHT_CSS = `@layer nuvelo { * { ${Object.entries(HEAVY)
  .map(([name, value]) => `${name}: ${value} !important;`)
  .join(" ")} } }`;

/** Names with escaped letters count, too. */
const MAY_BE_HEAVY = /column|shadow|\\/i;

/** Takes them out of the styles of single elements, which no style sheet can overrule. */
export function removeHeavyStyles(body: HTMLElement): void {
  for (const element of body.querySelectorAll<HTMLElement>("[style]")) {
    if (!MAY_BE_HEAVY.test(element.getAttribute("style")!)) continue;
    for (const name of Object.keys(HEAVY)) element.style.removeProperty(name);
  }
}
