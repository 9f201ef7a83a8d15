import { parseColor } from "../../mailHtml/colours";

/** Greys look like ordinary text, and designed mail sets them on every cell. */
function isVivid(colour: string): boolean {
  const parsed = parseColor(colour);
  if (!parsed) return false;
  const channels = [parsed.r, parsed.g, parsed.b];
  return Math.max(...channels) - Math.min(...channels) >= 40;
}

function colourWithin(element: HTMLElement, inherited: string | null): string | null {
  const { color } = element.style;
  // The editor reads these itself.
  if (element.matches("span, font") && (color || element.hasAttribute("color"))) return null;
  return color ? (isVivid(color) ? color : null) : inherited;
}

/**
 * Writes the colour of a paragraph, a cell or bold text onto its words, because the editor reads colours only from
 * `span` and `font`. Links have a colour of their own.
 */
export function copyBlockColoursToText(parent: HTMLElement, inherited: string | null = null): void {
  for (const node of [...parent.childNodes]) {
    if (node instanceof HTMLElement) {
      if (node.localName !== "a") copyBlockColoursToText(node, colourWithin(node, inherited));
    } else if (inherited && node instanceof Text && node.data.trim()) {
      const span = parent.ownerDocument.createElement("span");
      span.style.color = inherited;
      node.replaceWith(span);
      span.append(node);
    }
  }
}
