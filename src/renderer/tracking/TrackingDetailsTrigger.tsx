import { type ReactNode, useRef } from "react";
import { useT } from "../i18n/useT";
import { HelpLink } from "../ui/HelpLink";
import { Popover } from "../ui/Popover";
import { type TimelineProps, TrackingTimelineView } from "./TrackingTimelineView";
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
  const t = useT();
  const { mode, close, pin, onPointerEnter, onPointerLeave } = useDetailsPopover(opensOnHover);
  const button = useRef<HTMLButtonElement>(null);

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
          // While the details are pinned, a shortcut would act on the mail behind them.
          if (mode === "pinned" || event.key === "Enter" || event.key === " ") event.stopPropagation();
        }}
        onDragStart={(event) => {
          event.preventDefault();
          event.stopPropagation();
        }}
      >
        {children}
      </button>
      {mode !== "closed" && button.current && (
        <Popover anchor={button.current} onClose={close} label={t("opens.dialog")}>
          {/* Less than half the window, so that it fits above or below its button. */}
          {/* biome-ignore lint/a11y/noStaticElementInteractions: a press keeps open what the pointer has opened */}
          <div
            className="max-h-[45vh] w-80 overflow-y-auto p-3 text-sm"
            onPointerEnter={onPointerEnter}
            onPointerLeave={onPointerLeave}
            onMouseDown={pin}
          >
            <TrackingTimelineView {...timeline} />
            <div className="mt-2 border-t border-line pt-2">
              <HelpLink slug="read-tracking" />
            </div>
          </div>
        </Popover>
      )}
    </>
  );
}
