const GAP = 6;
const EDGE = 8;
const PREFERRED_ROOM = 260;
const MIN_MAX_HEIGHT = 160;

export interface PanelPosition {
  left: number;
  top: number;
  maxHeight: number;
}

interface Size {
  width: number;
  height: number;
}

/** Positions a panel beside its anchor: below it, unless there is clearly more room above. */
export function placePanel(
  anchor: Pick<DOMRect, "left" | "top" | "bottom">,
  panel: Size,
  view: Size,
): PanelPosition {
  const below = view.height - anchor.bottom - GAP - EDGE;
  const above = anchor.top - GAP - EDGE;
  const down = below >= Math.min(panel.height, PREFERRED_ROOM) || below >= above;
  const maxHeight = Math.max(MIN_MAX_HEIGHT, Math.min(down ? below : above, Math.round(0.7 * view.height)));
  return {
    maxHeight,
    top: down ? anchor.bottom + GAP : Math.max(EDGE, anchor.top - GAP - Math.min(panel.height, maxHeight)),
    left: Math.max(EDGE, Math.min(anchor.left - EDGE, view.width - panel.width - EDGE)),
  };
}
