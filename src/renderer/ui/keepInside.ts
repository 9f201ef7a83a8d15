import type { SyntheticEvent } from "react";

const stop = (event: SyntheticEvent) => event.stopPropagation();

/** For floating panels: their events bubble to the surrounding component, but must not count as clicks on its row. */
export const KEEP_INSIDE = {
  onClick: stop,
  onDoubleClick: stop,
  onContextMenu: stop,
  onPointerDown: stop,
  onMouseDown: stop,
  onKeyDown: stop,
};
