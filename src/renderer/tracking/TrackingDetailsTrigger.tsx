import { type ReactNode, useRef } from "react";
import { TrackingPopover } from "./TrackingPopover";
import type { TimelineProps } from "./TrackingTimelineView";
import { useDetailsPopover } from "./useDetailsPopover";

/** A button that shows a message's read-tracking details on hover, and pins them on click. */
export function TrackingDetailsTrigger({
  label,
  opensOnHover = true,
  tabIndex,
  children,
  ...timeline
}: TimelineProps & {
  label: string;
  opensOnHover?: boolean;
  tabIndex?: number;
  children: ReactNode;
}) {
  const { mode, close, pin, onPointerEnter, onPointerLeave } = useDetailsPopover(opensOnHover);
  const button = useRef<HTMLButtonElement>(null);
  const closeDetails = (refocus = false) => {
    close();
    if (refocus) button.current?.focus();
  };

  // The button is often inside a row that uses the same events to open, select or drag a message.
  return (
    <>
      <button
        ref={button}
        type="button"
        aria-label={label}
        tabIndex={tabIndex}
        aria-haspopup="dialog"
        aria-expanded={mode !== "closed"}
        draggable={false}
        className="inline-flex shrink-0 cursor-pointer items-center rounded-sm"
        onPointerEnter={onPointerEnter}
        onPointerLeave={onPointerLeave}
        onClick={(event) => {
          event.preventDefault();
          event.stopPropagation();
          if (mode === "pinned") close();
          else pin();
        }}
        onDoubleClick={(event) => event.stopPropagation()}
        onMouseDown={(event) => event.stopPropagation()}
        onKeyDown={(event) => {
          if (event.key === "Enter" || event.key === " ") event.stopPropagation();
        }}
        onDragStart={(event) => {
          event.preventDefault();
          event.stopPropagation();
        }}
      >
        {children}
      </button>
      {mode !== "closed" && button.current && (
        <TrackingPopover
          {...timeline}
          anchor={button.current}
          pinned={mode === "pinned"}
          close={closeDetails}
          onPointerIn={onPointerEnter}
          onPointerOut={onPointerLeave}
          pin={pin}
        />
      )}
    </>
  );
}
