import { Check, ChevronDown } from "lucide-react";
import { type CSSProperties, type KeyboardEvent, type ReactNode, useRef, useState } from "react";
import { classes } from "../../ui/classes";
import { keepFocus } from "../../ui/keepFocus";
import { MENU_ROW_CLASSES } from "../../ui/menuRowClasses";
import { moveFocus } from "../../ui/moveFocus";
import { Popover } from "../../ui/Popover";
import { ToolbarButton } from "./ToolbarButton";

interface PopProps {
  label: string;
  trigger: ReactNode;
  children: (close: () => void) => ReactNode;
  align?: "start" | "end";
  role?: "menu" | "dialog";
  className?: string;
}

/** A tool with a panel. Opening it with the mouse leaves the focus in the text. */
export function Pop({ label, trigger, children, align, role = "menu", className }: PopProps) {
  const holder = useRef<HTMLSpanElement>(null);
  const [open, setOpen] = useState(false);
  const close = () => setOpen(false);
  return (
    <span ref={holder} className="inline-flex">
      <ToolbarButton label={label} aria-haspopup={role} aria-expanded={open} onClick={() => setOpen(!open)}>
        {trigger}
      </ToolbarButton>
      {open && holder.current && (
        <Popover anchor={holder.current} onClose={close} role={role} label={label} align={align}>
          <Panel className={className}>{children(close)}</Panel>
        </Popover>
      )}
    </span>
  );
}

function Panel({ className, children }: { className?: string; children: ReactNode }) {
  const onKeyDown = (event: KeyboardEvent) => {
    if (moveFocus(event.currentTarget, "button:not(:disabled)", event.key)) event.preventDefault();
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: only moves the focus between the controls inside
    <div
      onKeyDown={onKeyDown}
      onMouseDown={(event) => !(event.target instanceof HTMLInputElement) && keepFocus(event)}
      className={classes("max-h-[min(26rem,70vh)] overflow-y-auto p-1", className)}
    >
      {children}
    </div>
  );
}

/** Marks a tool that shows a value and opens a list of others. */
export const DropdownArrow = () => <ChevronDown aria-hidden className="size-3! opacity-70" />;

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
      className={classes(MENU_ROW_CLASSES, "min-w-40 whitespace-nowrap hover:bg-hover focus:bg-hover")}
    >
      <span className="flex flex-1 items-center gap-2.5" style={style}>
        {children}
      </span>
      <Check aria-hidden className={classes("size-4 shrink-0 text-accent", !ticked && "invisible")} />
    </button>
  );
}
