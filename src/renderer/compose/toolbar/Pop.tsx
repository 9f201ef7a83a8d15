import { Check, ChevronDown } from "lucide-react";
import { type CSSProperties, type ReactNode, useRef, useState } from "react";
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

/** A tool with a panel. Opening it with the mouse leaves the focus in the text, and choosing a menu item closes it. */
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
          {/* biome-ignore lint/a11y/noStaticElementInteractions: handles the events of the controls inside */}
          <div
            onKeyDown={(event) =>
              moveFocus(event.currentTarget, "button:not(:disabled)", event.key) && event.preventDefault()
            }
            // A box that is clicked leaves the focus in the text, too.
            onFocus={({ target, relatedTarget }) =>
              target.matches("[type=checkbox]:not(:focus-visible)") &&
              (relatedTarget as HTMLElement | null)?.focus()
            }
            onMouseDown={(event) => !(event.target instanceof HTMLInputElement) && keepFocus(event)}
            onClick={({ target }) => (target as Element).closest("[role^=menuitem]") && close()}
            className={classes("max-h-[min(26rem,70vh)] overflow-y-auto p-1", className)}
          >
            {children(close)}
          </div>
        </Popover>
      )}
    </span>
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
