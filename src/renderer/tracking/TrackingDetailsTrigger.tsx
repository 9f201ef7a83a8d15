import { type ReactNode, useEffect, useRef, useState } from "react";
import type { TrackedMessage } from "../../common/records/tracking";
import type { Names } from "./summaries";
import { TrackingPopover } from "./TrackingPopover";

const HOVER_OPEN_MS = 450;
const HOVER_CLOSE_MS = 220;

type Mode = "closed" | "peek" | "pinned";

/** Closes the one popover that is open in the window. */
let closeCurrent: (() => void) | null = null;

/** A button that shows a message's read-tracking details: for a look while the pointer rests on it, to stay after a click. */
export function TrackingDetailsTrigger({
  tracked,
  names,
  focusToken,
  label,
  hover = true,
  tabIndex,
  children,
}: {
  tracked: TrackedMessage;
  names?: Names;
  /** The recipient to show first. */
  focusToken?: string;
  label: string;
  hover?: boolean;
  tabIndex?: number;
  children: ReactNode;
}) {
  const [mode, setMode] = useState<Mode>("closed");
  const button = useRef<HTMLButtonElement>(null);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const closeMine = useRef(() => {
    clearTimeout(timer.current);
    setMode("closed");
  });

  useEffect(() => {
    const close = closeMine.current;
    return () => {
      clearTimeout(timer.current);
      if (closeCurrent === close) closeCurrent = null;
    };
  }, []);

  const schedule = (ms: number, run: () => void) => {
    clearTimeout(timer.current);
    timer.current = setTimeout(run, ms);
  };
  const open = (next: "peek" | "pinned") => {
    clearTimeout(timer.current);
    if (closeCurrent !== closeMine.current) closeCurrent?.();
    closeCurrent = closeMine.current;
    setMode(next);
  };
  const close = (refocus = false) => {
    closeMine.current();
    if (refocus) button.current?.focus();
  };
  const pointerOut = () => {
    clearTimeout(timer.current);
    if (mode === "peek") schedule(HOVER_CLOSE_MS, close);
  };

  // The button often stands in a row that opens, selects or drags a message by the same events.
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
        onPointerEnter={() =>
          hover && mode === "closed"
            ? schedule(HOVER_OPEN_MS, () => open("peek"))
            : clearTimeout(timer.current)
        }
        onPointerLeave={pointerOut}
        onClick={(event) => {
          event.preventDefault();
          event.stopPropagation();
          if (mode === "pinned") close();
          else open("pinned");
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
          anchor={button.current}
          tracked={tracked}
          names={names}
          focusToken={focusToken}
          pinned={mode === "pinned"}
          close={close}
          onPointerIn={() => clearTimeout(timer.current)}
          onPointerOut={pointerOut}
          pin={() => open("pinned")}
        />
      )}
    </>
  );
}
