import { BLACK, contrast, parseColor, WHITE } from "../../mailHtml/colours";
import { SENT_HEADER_CELL_STYLE, SENT_QUOTE_STYLE } from "../emailHtml";

/**
 * The editor keeps the colours of text but not those of cells and blocks, which can leave quoted or pasted text white
 * on white. Such text is judged once, when it comes in. In a letter that is reopened because sending was undone, the
 * colours were either kept then or chosen by the writer since.
 */

/** Marks the coloured elements of pasted HTML. */
export const PASTED_COLOUR_MARKER = "data-nuvelo-pasted";

const KEPT_BACKGROUND = `span, font, th[style*="${SENT_HEADER_CELL_STYLE}"]`;
const LOST_BACKGROUND = `[bgcolor], [background], [style*="background" i]:not(${KEPT_BACKGROUND})`;
/** A quote from outside, not one from our own letter that is being reopened. */
export const INCOMING_QUOTE = `blockquote:not([style="${SENT_QUOTE_STYLE}"])`;
const INCOMING = `${INCOMING_QUOTE}, [${PASTED_COLOUR_MARKER}]`;

export interface Colours {
  color: string | null;
  backgroundColor: string | null;
}

/** The contrast that an element's colours need in order to be kept. The writer's own are kept however pale they are. */
function leastContrast(element: HTMLElement): number {
  const { style } = element;
  // The editor adds these properties to every colour it writes, so this one has been judged before.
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
