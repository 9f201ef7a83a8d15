/** The frame's body replaces the mail's, and takes over the attributes that decide how the mail looks. */

const CARRIED = ["id", "class", "style", "bgcolor", "text", "link", "lang"];

/** Keeps the styles and classes of a mail's body from overriding the frame's height, padding and dark page. */
export function removeFrameOverrides(body: HTMLElement): void {
  const { style } = body;
  body.classList.remove("dark", "ash");
  if (style.padding === "0px") style.removeProperty("padding");
  if (body.hasAttribute("style")) body.setAttribute("style", style.cssText.replaceAll("!important", " "));
}

export function bodyAttributes(body: HTMLElement): Record<string, string> {
  const carried = [...body.attributes].filter(({ name }) => CARRIED.includes(name));
  const dir = body.dir || body.ownerDocument.dir;
  return { ...Object.fromEntries(carried.map(({ name, value }) => [name, value])), ...(dir && { dir }) };
}
