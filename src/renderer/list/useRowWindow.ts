import { type RefObject, useLayoutEffect, useState } from "react";

/** Extra rows rendered beyond each edge, so that fast scrolling shows no gaps. */
const SPARE = 10;
/** The window moves in steps of this many rows, so that scrolling causes fewer renders. */
const STEP = 5;

interface RowWindow {
  first: number;
  end: number;
}

/** The range of rows in a long list that are in or near the viewport. All rows have the same height. */
export function useRowWindow(
  scroller: RefObject<HTMLElement | null>,
  rowHeight: number,
  count: number,
): RowWindow {
  const [{ first, end }, setWindow] = useState<RowWindow>({ first: 0, end: 30 });

  useLayoutEffect(() => {
    const element = scroller.current!;
    const update = () => {
      const top = Math.floor(element.scrollTop / rowHeight) - SPARE;
      const bottom = Math.ceil((element.scrollTop + element.clientHeight) / rowHeight) + SPARE;
      const next = { first: Math.max(0, top - (top % STEP)), end: bottom + STEP - (bottom % STEP) };
      setWindow((now) => (now.first === next.first && now.end === next.end ? now : next));
    };
    update();
    const resizeObserver = new ResizeObserver(update);
    resizeObserver.observe(element);
    element.addEventListener("scroll", update, { passive: true });
    return () => {
      resizeObserver.disconnect();
      element.removeEventListener("scroll", update);
    };
  }, [scroller, rowHeight]);

  return { first: Math.min(first, Math.max(0, count - 1)), end: Math.min(end, count) };
}
