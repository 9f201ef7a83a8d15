/** Mail can contain hidden text, such as a newsletter's preview. Quoting the mail must not reveal it. */

/** These grow with their content, whatever size they are given. */
const NEVER_CLIPPED = /^(?:a|b|font|i|span|table|tbody|td|th|tr)$/;

const isZero = (value: string) => Number.parseFloat(value) === 0;

function isClipped({ style, localName }: HTMLElement): boolean {
  if (NEVER_CLIPPED.test(localName) && !style.display.includes("block")) return false;
  const sizes = [style.height, style.maxHeight, style.width, style.maxWidth];
  return /hidden|clip/.test(style.overflowY + style.overflowX) && sizes.some(isZero);
}

/** Checks only elements that hold just text: layouts set these styles on columns and reset them inside. */
function isInvisibleText(element: HTMLElement): boolean {
  const { style } = element;
  const isTiny = isZero(style.fontSize) || style.fontSize === "1px";
  if (!isTiny && style.color !== "transparent") return false;
  return element.childElementCount === 0 && element.textContent.trim() !== "";
}

function isHiddenElement(element: HTMLElement): boolean {
  const { display, visibility, opacity } = element.style;
  if (display ? display === "none" : element.hidden) return true;
  return visibility === "hidden" || isZero(opacity) || isClipped(element) || isInvisibleText(element);
}

export function removeHiddenElements(body: HTMLElement): void {
  for (const element of body.querySelectorAll<HTMLElement>("[style], [hidden]")) {
    if (isHiddenElement(element)) element.remove();
  }
}
