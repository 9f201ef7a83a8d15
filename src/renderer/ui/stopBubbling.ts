import type { SyntheticEvent } from "react";

const stop = (event: SyntheticEvent) => event.stopPropagation();

/**
 * In React, events bubble from a floating panel to the component that rendered it, such as a message row. These
 * handlers stop them there.
 */
export const STOP_BUBBLING = {
  onClick: stop,
  onDoubleClick: stop,
  onContextMenu: stop,
  onPointerDown: stop,
  onMouseDown: stop,
  onKeyDown: stop,
};
