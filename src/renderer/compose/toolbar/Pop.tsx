import { Check, ChevronDown } from "lucide-react";
import { type CSSProperties, type KeyboardEvent, type ReactNode, useEffect, useRef, useState } from "react";
import { classes } from "../../ui/classes";
import { MENU_ROW } from "../../ui/menuRow";
import { moveFocus } from "../../ui/moveFocus";
import { Popover } from "../../ui/Popover";
import { keepFocus, ToolbarButton } from "./ToolbarButton";

const FIRST = "button, input, [tabindex='0']";

interface PopProps {
  label: string;
  trigger: ReactNode;
  children: (close: () => void) => ReactNode;
  align?: "start" | "end";
  role?: "menu" | "dialog";
  className?: string;
}

/** A tool with a panel. Opened by mouse it leaves the focus in the text; opened by keyboard it takes it. */
export function Pop({ label, trigger, children, align, role = "menu", className }: PopProps) {
  const holder = useRef<HTMLSpanElement>(null);
  const [open, setOpen] = useState<"no" | "mouse" | "keyboard">("no");
  const close = () => setOpen("no");
  return (
    <span ref={holder} className="inline-flex">
      <ToolbarButton
        label={label}
        aria-haspopup={role}
        aria-expanded={open !== "no"}
        onClick={(event) => setOpen(open === "no" ? (event.detail === 0 ? "keyboard" : "mouse") : "no")}
      >
        {trigger}
      </ToolbarButton>
      {open !== "no" && holder.current && (
        <Popover anchor={holder.current} onClose={close} role={role} label={label} align={align}>
          <Panel takeFocus={open === "keyboard"} className={className}>
            {children(close)}
          </Panel>
        </Popover>
      )}
    </span>
  );
}

function Panel({
  takeFocus,
  className,
  children,
}: {
  takeFocus: boolean;
  className?: string;
  children: ReactNode;
}) {
  const panel = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (!takeFocus) return;
    const frame = requestAnimationFrame(() =>
      panel.current?.querySelector<HTMLElement>(FIRST)?.focus({ preventScroll: true }),
    );
    return () => cancelAnimationFrame(frame);
  }, [takeFocus]);

  const onKeyDown = (event: KeyboardEvent) => {
    if (!["ArrowDown", "ArrowUp"].includes(event.key)) return;
    moveFocus(panel.current!, "button:not(:disabled)", event.key);
    event.preventDefault();
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: only moves the focus between the controls inside
    <div
      ref={panel}
      onKeyDown={onKeyDown}
      onMouseDown={(event) => !(event.target instanceof HTMLInputElement) && keepFocus(event)}
      className={classes("max-h-[min(26rem,70vh)] overflow-y-auto p-1", className)}
    >
      {children}
    </div>
  );
}

/** Marks a tool that shows a value and opens a list of others. */
export const PopArrow = () => <ChevronDown aria-hidden className="size-3! opacity-70" />;

interface PopItemProps {
  onPick: () => void;
  ticked?: boolean;
  style?: CSSProperties;
  children: ReactNode;
}

export function PopItem({ onPick, ticked = false, style, children }: PopItemProps) {
  return (
    <button
      type="button"
      role="menuitemradio"
      aria-checked={ticked}
      onClick={onPick}
      className={classes(MENU_ROW, "min-w-40 whitespace-nowrap hover:bg-hover focus:bg-hover")}
    >
      <span className="flex flex-1 items-center gap-2.5" style={style}>
        {children}
      </span>
      <Check aria-hidden className={classes("size-4 shrink-0 text-accent", !ticked && "invisible")} />
    </button>
  );
}
