import { type KeyboardEvent, useLayoutEffect, useRef } from "react";
import { moveFocus } from "../../ui/moveFocus";
import { setTabStop } from "../../ui/tabStops";

/** The tools that can take the focus. */
const TOOLS = "[data-tb]:enabled";

/** Tab stops at the toolbar once; arrow keys go through its tools. */
export function useRovingToolbar() {
  const ref = useRef<HTMLDivElement>(null);
  const update = () => {
    const items = [...(ref.current?.querySelectorAll<HTMLElement>(TOOLS) ?? [])];
    setTabStop(items, items.find((item) => item === document.activeElement) ?? items[0]);
  };
  useLayoutEffect(update);
  return {
    ref,
    onFocus: update,
    onKeyDown(event: KeyboardEvent) {
      // A list among the tools needs the other arrows itself.
      if (!(event.target as Element).matches(TOOLS) || /Up|Down/.test(event.key)) return;
      if (moveFocus(event.currentTarget, TOOLS, event.key)) event.preventDefault();
    },
  };
}
