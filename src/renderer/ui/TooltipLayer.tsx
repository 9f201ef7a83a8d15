import { useEffect, useLayoutEffect, useRef, useState } from "react";
import { createPortal } from "react-dom";
import { positionPanel } from "./floating";

const SHOW_DELAY_MS = 450;
/** For this long after one tooltip, the next appears almost immediately. */
const WARM_MS = 600;

interface Tip {
  anchor: Element;
  text: string;
}

/**
 * Shows the text of `data-tip` beside the hovered or keyboard-focused element. There is one layer for the
 * whole page, because a component around each element would slow down long lists.
 */
export function TooltipLayer() {
  const [tip, setTip] = useState<Tip | null>(null);
  const box = useRef<HTMLDivElement>(null);

  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    let current: Element | null = null;
    let hiddenAt = 0;

    const hide = () => {
      clearTimeout(timer);
      if (current) hiddenAt = Date.now();
      current = null;
      setTip(null);
    };
    const show = (anchor: Element) => {
      const text = anchor.getAttribute("data-tip");
      if (text && anchor.isConnected) setTip({ anchor, text });
    };
    const showSoon = (event: Event) => {
      const anchor = event.target instanceof Element ? event.target.closest("[data-tip]") : null;
      if (anchor === current) return;
      const isWarm = current !== null || Date.now() - hiddenAt < WARM_MS;
      hide();
      if (!anchor) return;
      current = anchor;
      timer = setTimeout(() => show(anchor), isWarm && hiddenAt > 0 ? 80 : SHOW_DELAY_MS);
    };
    /** Once an element is used, its tooltip stays hidden until the pointer returns, even if the element changes. */
    const onPress = (event: Event) => {
      hide();
      current = event.target instanceof Element ? event.target.closest("[data-tip]") : null;
    };
    const onFocus = (event: Event) => {
      if (event.target instanceof Element && event.target.matches(":focus-visible")) showSoon(event);
    };
    document.addEventListener("pointerover", showSoon);
    document.addEventListener("focusin", onFocus);
    document.addEventListener("focusout", hide);
    window.addEventListener("pointerdown", onPress, true);
    for (const end of ["keydown", "wheel"]) window.addEventListener(end, hide, true);
    return () => {
      clearTimeout(timer);
      document.removeEventListener("pointerover", showSoon);
      document.removeEventListener("focusin", onFocus);
      document.removeEventListener("focusout", hide);
      window.removeEventListener("pointerdown", onPress, true);
      for (const end of ["keydown", "wheel"]) window.removeEventListener(end, hide, true);
    };
  }, []);

  useLayoutEffect(() => {
    const element = box.current;
    if (!tip || !element) return;
    const size = { width: element.offsetWidth, height: element.offsetHeight };
    const { left, top } = positionPanel(tip.anchor, size, { align: "center", gap: 6 });
    element.style.left = `${left}px`;
    element.style.top = `${top}px`;
  }, [tip]);

  if (!tip) return null;
  return createPortal(
    <div
      ref={box}
      role="tooltip"
      className="animate-appear pointer-events-none fixed z-60 max-w-72 rounded-md bg-ink px-2 py-1 text-xs break-words whitespace-pre-line text-surface shadow-float"
    >
      {tip.text}
    </div>,
    document.body,
  );
}
