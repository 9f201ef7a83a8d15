import { type RefObject, useEffect, useLayoutEffect, useRef, useState } from "react";
import { createPortal } from "react-dom";
import { useT } from "../i18n/useT";
import { HelpLink } from "../ui/HelpLink";
import { STOP_BUBBLING } from "../ui/stopBubbling";
import { type PanelPosition, placePanel } from "./placePanel";
import { type TimelineProps, TrackingTimelineView } from "./TrackingTimelineView";

interface TrackingPopoverProps extends TimelineProps {
  anchor: HTMLElement;
  pinned: boolean;
  close: (refocus?: boolean) => void;
  onPointerIn: () => void;
  onPointerOut: () => void;
  pin: () => void;
}

export function TrackingPopover({
  anchor,
  pinned,
  close,
  onPointerIn,
  onPointerOut,
  pin,
  ...timeline
}: TrackingPopoverProps) {
  const t = useT();
  const panel = useRef<HTMLDivElement>(null);
  const [place, setPlace] = useState<PanelPosition>();
  useDismissal(panel, { anchor, pinned, close });

  useLayoutEffect(() => {
    const updatePlace = () => {
      const element = panel.current!;
      const size = { width: element.offsetWidth, height: element.scrollHeight };
      const view = { width: window.innerWidth, height: window.innerHeight };
      setPlace(placePanel(anchor.getBoundingClientRect(), size, view));
    };
    updatePlace();
    window.addEventListener("resize", updatePlace);
    return () => window.removeEventListener("resize", updatePlace);
  }, [anchor]);

  useEffect(() => {
    if (!pinned) return;
    const frame = requestAnimationFrame(() => panel.current?.focus({ preventScroll: true }));
    return () => cancelAnimationFrame(frame);
  }, [pinned]);

  return createPortal(
    <div
      {...STOP_BUBBLING}
      ref={panel}
      role="dialog"
      aria-label={t("opens.dialog")}
      tabIndex={-1}
      className="animate-appear fixed z-50 w-80 overflow-y-auto rounded-lg border bg-raised p-3 text-sm text-ink shadow-float focus-visible:outline-none"
      style={place ?? { left: -10_000, top: 0 }}
      onMouseDown={(event) => {
        event.stopPropagation();
        if (!pinned) pin();
      }}
      onPointerEnter={onPointerIn}
      onPointerLeave={onPointerOut}
    >
      <TrackingTimelineView {...timeline} />
      <div className="mt-2 border-t border-line pt-2">
        <HelpLink slug="read-tracking" />
      </div>
    </div>,
    document.body,
  );
}

/** Closes the panel on Escape, on a click or scroll elsewhere, and when the focus leaves a pinned panel. */
function useDismissal(
  panel: RefObject<HTMLElement | null>,
  { anchor, pinned, close }: Pick<TrackingPopoverProps, "anchor" | "pinned" | "close">,
): void {
  const latest = useRef({ close, pinned });
  latest.current = { close, pinned };

  useEffect(() => {
    const controller = new AbortController();
    const { signal } = controller;
    const inPanel = (target: EventTarget | null) =>
      target instanceof Node && !!panel.current?.contains(target);
    const outside = (target: EventTarget | null) =>
      !inPanel(target) && !(target instanceof Node && anchor.contains(target));

    const onKey = (event: KeyboardEvent) => {
      if (event.key !== "Escape") return;
      event.preventDefault();
      event.stopPropagation();
      latest.current.close(latest.current.pinned || inPanel(document.activeElement));
    };
    const onPress = (event: MouseEvent) => {
      if (outside(event.target)) latest.current.close();
    };
    const onScroll = (event: Event) => {
      if (!inPanel(event.target)) latest.current.close();
    };
    const onFocus = (event: FocusEvent) => {
      if (latest.current.pinned && outside(event.target)) latest.current.close();
    };
    window.addEventListener("keydown", onKey, { capture: true, signal });
    window.addEventListener("mousedown", onPress, { capture: true, signal });
    window.addEventListener("scroll", onScroll, { capture: true, signal });
    document.addEventListener("focusin", onFocus, { signal });
    return () => controller.abort();
  }, [panel, anchor]);
}
