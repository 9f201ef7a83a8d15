import { BLACK, contrast, parseColor, WHITE } from "../../mailHtml/colours";
import { HEADER_STYLE, QUOTE_STYLE } from "../emailHtml";

/**
 * The editor keeps the colours of text but not those of cells and blocks, which can leave quoted or pasted text white on
 * white. Such text is judged once, when it comes in. A letter that comes back, because its sending was undone, holds only
 * colours that were kept then or that the writer chose since.
 */

/** Marks the coloured elements of pasted HTML. */
export const PASTED = "data-nuvelo-pasted";

const LOST_BACKGROUND = `[bgcolor], [background], [style*="background" i]:not(span, font, th[style$="${HEADER_STYLE}"])`;
const INCOMING = `blockquote:not([style="${QUOTE_STYLE}"]), [${PASTED}]`;

export interface Colours {
  color: string | null;
  backgroundColor: string | null;
}

/** The contrast that an element's colours need in order to be kept. The writer's own are kept however pale they are. */
function leastContrast(element: HTMLElement): number {
  const { style } = element;
  if (style.getPropertyValue("--zm47-dk-fg") || style.getPropertyValue("--zm47-dk-bg")) return 1;
  if (element.closest(LOST_BACKGROUND)) return 3;
  return element.closest(INCOMING) ? 2 : 1;
}

/** Drops the text colour if that makes the text readable, else the background, else both. */
export function readableColours(element: HTMLElement, { color, backgroundColor }: Colours): Colours {
  const none = { color: null, backgroundColor: null };
  if (!color && !backgroundColor) return none;
  const least = leastContrast(element);
  const choices = [
    { color, backgroundColor },
    { color: null, backgroundColor },
    { color, backgroundColor: null },
  ];
  const isReadable = (choice: Colours) =>
    contrast(parseColor(choice.color) ?? BLACK, parseColor(choice.backgroundColor) ?? WHITE) >= least;
  return choices.find(isReadable) ?? none;
}
