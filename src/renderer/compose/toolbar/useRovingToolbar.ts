import { type KeyboardEvent, useLayoutEffect, useRef } from "react";
import { setTabStop } from "../../ui/tabStops";

/** The tools that can take the focus. */
const tools = (toolbar: Element | null) => [
  ...(toolbar?.querySelectorAll<HTMLElement>("[data-tb]:enabled") ?? []),
];

/** Tab stops at the toolbar once; arrow keys go through its tools. */
export function useRovingToolbar() {
  const ref = useRef<HTMLDivElement>(null);
  const update = () => {
    const items = tools(ref.current);
    setTabStop(items, items.find((item) => item === document.activeElement) ?? items[0]);
  };
  useLayoutEffect(update);
  return {
    ref,
    onFocus: update,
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
