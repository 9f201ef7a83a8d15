import { type FocusEvent, type KeyboardEvent, useLayoutEffect, useRef } from "react";
import { setTabStop } from "../../ui/tabStops";

/** The tools that can take the focus. */
const tools = (toolbar: Element | null) => [
  ...(toolbar?.querySelectorAll<HTMLElement>("[data-tb]:enabled") ?? []),
];

/** Tab stops at the toolbar once; arrow keys go through its tools. */
export function useRovingToolbar() {
  const ref = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const items = tools(ref.current);
    setTabStop(items, items[0]);
  });
  return {
    ref,
    onFocus(event: FocusEvent) {
      const items = tools(ref.current);
      const focused = items.find((item) => item === event.target);
      if (focused) setTabStop(items, focused);
    },
    onKeyDown(event: KeyboardEvent) {
      const items = tools(ref.current);
      const at = items.indexOf(event.target as HTMLElement);
      if (at < 0) return;
      const target = {
        ArrowRight: (at + 1) % items.length,
        ArrowLeft: (at - 1 + items.length) % items.length,
        Home: 0,
        End: items.length - 1,
      }[event.key];
      if (target === undefined) return;
      event.preventDefault();
      items[target]!.focus();
    },
  };
}
