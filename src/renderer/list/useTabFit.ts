import { useLayoutEffect, useState } from "react";

/**
 * The levels, each showing less of a tab than the one before, to try until the strip fits.
 * "tight" is "label" in smaller text.
 */
const FITS = ["full", "label", "tight", "selected", "icon"] as const;
export type TabFit = (typeof FITS)[number];

export const showsIcon = (fit: TabFit, isSelected: boolean) =>
  fit === "full" || fit === "icon" || (fit === "selected" && !isSelected);
export const showsName = (fit: TabFit, isSelected: boolean) =>
  fit !== "icon" && (fit !== "selected" || isSelected);

/** Starts at the roomiest level whenever the contents or the width change, and steps down until everything fits. */
export function useTabFit(
  strip: React.RefObject<HTMLElement | null>,
  start: TabFit,
  contents: string,
): TabFit {
  const [width, setWidth] = useState(0);
  const key = `${start} ${width} ${contents}`;
  const [level, setLevel] = useState({ key, fit: start });
  const fit = level.key === key ? level.fit : start;

  useLayoutEffect(() => {
    const element = strip.current;
    if (!element) return;
    const observer = new ResizeObserver(([entry]) => setWidth(Math.round(entry!.contentRect.width)));
    observer.observe(element);
    return () => observer.disconnect();
  }, [strip]);

  useLayoutEffect(() => {
    const element = strip.current;
    const next = FITS[FITS.indexOf(fit) + 1];
    if (element && next && element.scrollWidth > element.clientWidth + 1) setLevel({ key, fit: next });
  });
  return fit;
}
