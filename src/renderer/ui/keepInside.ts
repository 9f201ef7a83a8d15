import type { SyntheticEvent } from "react";

const stop = (event: SyntheticEvent) => event.stopPropagation();

/** For a floating panel: its events also reach the component around it, but a click in it is none on the row behind. */
export const KEEP_INSIDE = {
  onClick: stop,
  onDoubleClick: stop,
  onContextMenu: stop,
  onPointerDown: stop,
  onMouseDown: stop,
  onKeyDown: stop,
};
