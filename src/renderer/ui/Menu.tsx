import { Check, type LucideIcon } from "lucide-react";
import { type KeyboardEvent, type ReactNode, useEffect, useRef, useState } from "react";
import { classes } from "./classes";
import type { Placement } from "./floating";
import { moveFocus } from "./moveFocus";
import { Popover, type PopoverProps } from "./Popover";

const ITEMS = "[role^=menuitem]:not(:disabled), [role=option]:not(:disabled)";

type MenuProps = Omit<PopoverProps, "role"> & { role?: "menu" | "listbox" };

/** A floating list of choices, worked by mouse or arrow keys. */
export function Menu({ children, className, role = "menu", ...rest }: MenuProps) {
  const list = useRef<HTMLDivElement>(null);

  useEffect(() => {
    const items = list.current!;
    const chosen = items.querySelector<HTMLElement>("[aria-selected=true], [aria-checked=true]");
    const first = chosen ?? items.querySelector<HTMLElement>(ITEMS);
    const frame = requestAnimationFrame(() => first?.focus({ preventScroll: chosen === null }));
    return () => cancelAnimationFrame(frame);
  }, []);

  const onKeyDown = (event: KeyboardEvent) => {
    if (event.target instanceof HTMLInputElement) return;
    if (event.key === "Tab") event.preventDefault();
    if (moveFocus(list.current!, ITEMS, event.key)) event.preventDefault();
  };

  return (
    <Popover role={role} className={classes("max-w-80 min-w-44", className)} {...rest}>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the items take the keys, the list only moves between them */}
      <div ref={list} onKeyDown={onKeyDown} className="max-h-[min(28rem,80vh)] overflow-y-auto p-1">
        {children}
      </div>
    </Popover>
  );
}

interface MenuItemProps {
  onSelect: () => void;
  icon?: LucideIcon;
  /** A coloured dot in place of an icon. */
  dot?: string;
  /** Given, the item is one that can be on or off. */
  checked?: boolean;
  /** Stands muted at the right end. */
  hint?: string;
  danger?: boolean;
  disabled?: boolean;
  children: ReactNode;
}

const ITEM =
  "flex w-full items-center gap-2.5 rounded-md px-2.5 py-1.5 text-left text-sm focus-visible:outline-none disabled:opacity-45";

export function MenuItem({
  onSelect,
  icon: Icon,
  dot,
  checked,
  hint,
  danger,
  disabled,
  children,
}: MenuItemProps) {
  return (
    <button
      type="button"
      {...(checked === undefined
        ? { role: "menuitem" }
        : { role: "menuitemcheckbox", "aria-checked": checked })}
      disabled={disabled}
      onClick={onSelect}
      onPointerMove={(event) => event.currentTarget.focus({ preventScroll: true })}
      className={classes(ITEM, danger ? "text-danger focus:bg-danger-soft" : "focus:bg-hover")}
    >
      {Icon && (
        <Icon aria-hidden className={classes("size-4 shrink-0", danger ? "text-danger" : "text-muted")} />
      )}
      {dot && (
        <span className="grid size-4 shrink-0 place-items-center">
          <span className="size-2.5 rounded-full" style={{ background: dot }} />
        </span>
      )}
      <span className="min-w-0 flex-1 truncate">{children}</span>
      {hint && <span className="text-xs text-muted">{hint}</span>}
      {checked && <Check aria-hidden className="size-4 shrink-0 text-accent" />}
    </button>
  );
}

interface MenuOptionProps {
  chosen: boolean;
  disabled?: boolean;
  onSelect: () => void;
  children: ReactNode;
}

/** One of several values, in a menu that is a listbox. */
export function MenuOption({ chosen, disabled, onSelect, children }: MenuOptionProps) {
  return (
    <button
      type="button"
      role="option"
      aria-selected={chosen}
      disabled={disabled}
      onPointerMove={(event) => event.currentTarget.focus({ preventScroll: true })}
      onClick={onSelect}
      className="flex w-full items-center gap-3 rounded-md px-2.5 py-1.5 text-left text-sm focus:bg-hover disabled:opacity-45 focus-visible:outline-none"
    >
      <span className="min-w-0 flex-1 truncate">{children}</span>
      <Check aria-hidden className={classes("size-4 shrink-0 text-accent", !chosen && "invisible")} />
    </button>
  );
}

export function MenuSeparator() {
  return <hr className="mx-2 my-1" />;
}

export function MenuHeading({ children }: { children: ReactNode }) {
  return <div className="px-2.5 pt-2 pb-1 text-xs font-medium text-muted">{children}</div>;
}

interface MenuButtonProps extends Placement {
  /** Draws the button; spread the given props on it. */
  button: (props: { onClick: () => void; "aria-haspopup": "menu"; "aria-expanded": boolean }) => ReactNode;
  /** The items; `close` is to be called when one is chosen. */
  children: (close: () => void) => ReactNode;
  label?: string;
  className?: string;
}

/** A button with the menu that it opens. */
export function MenuButton({ button, children, ...rest }: MenuButtonProps) {
  const holder = useRef<HTMLSpanElement>(null);
  const [open, setOpen] = useState(false);
  const close = () => setOpen(false);
  return (
    <span ref={holder} className="inline-flex min-w-0">
      {button({ onClick: () => setOpen(!open), "aria-haspopup": "menu", "aria-expanded": open })}
      {open && holder.current && (
        <Menu anchor={holder.current} onClose={close} {...rest}>
          {children(close)}
        </Menu>
      )}
    </span>
  );
}
