import { Menu as Base } from "@base-ui/react/menu";
import { Check, type LucideIcon } from "lucide-react";
import {
  createContext,
  type FocusEvent,
  type KeyboardEvent,
  type ReactNode,
  useContext,
  useEffect,
  useMemo,
  useState,
} from "react";
import { classes } from "./classes";
import { type Anchor, isNestedPanel, type Placement } from "./floating";
import { isTextField } from "./isTextField";
import { MENU_ROW_CLASSES } from "./menuRowClasses";
import { PanelButton, type PanelButtonProps } from "./PanelButton";
import { useReturnFocus } from "./returnFocus";
import { STOP_BUBBLING } from "./stopBubbling";
import { useIgnoreUnknownWord } from "./useIgnoreUnknownWord";

interface MenuProps extends Placement {
  anchor: Anchor;
  /** The button that opens and closes it, if that isn't the anchor. */
  opener?: Element;
  /** `byKey` says whether a key (Escape or Tab) closed the menu. */
  onClose: (byKey: boolean) => void;
  /** Whenever this changes, the first item gets the focus again. */
  refocusKey?: unknown;
  role?: "menu" | "listbox";
  label?: string;
  /** Its stacking level. */
  layer?: string;
  className?: string;
  children: ReactNode;
}

const MenuRole = createContext<"menu" | "listbox">("menu");

const CHOSEN = "[role=option][aria-selected=true]";
const ENABLED = "[role^=menuitem]:not([aria-disabled]), [role=option]:not([aria-disabled])";

const EDGE = 4;

const firstItem = (panel: Element | null) =>
  panel?.querySelector<HTMLElement>(CHOSEN) ?? panel?.querySelector<HTMLElement>(ENABLED) ?? null;

/**
 * A floating list of choices, operated by mouse, arrow keys or typing the first letters. It is open for as
 * long as it is mounted: the parent unmounts it in `onClose`, and after a choice.
 */
export function Menu({
  anchor,
  opener = anchor instanceof Element ? anchor : undefined,
  onClose,
  refocusKey,
  role = "menu",
  label,
  layer = "z-50",
  className,
  side = "bottom",
  align = "start",
  gap = 4,
  children,
}: MenuProps) {
  const { panel, attachPanel } = useReturnFocus();
  const ignoreUnknownWord = useIgnoreUnknownWord(ENABLED);
  const place = useMemo(
    () =>
      anchor instanceof Element
        ? anchor
        : { getBoundingClientRect: () => new DOMRect(anchor.x, anchor.y, 0, 0) },
    [anchor],
  );
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== "Tab") return;
    event.preventDefault();
    onClose(true);
  };
  // A field in the menu keeps the focus when the mouse moves. Otherwise the typed letters would pick an item.
  const [isTyping, setTyping] = useState(false);
  const onFocus = ({ target, currentTarget }: FocusEvent) => {
    setTyping(isTextField(target));
    if (target === currentTarget) currentTarget.querySelector("input")?.focus();
  };
  /** A press on the opener is handled by the opener, and one in a nested menu by that menu. */
  const belongsToMenu = (target: EventTarget | null) =>
    target instanceof Node &&
    (opener?.contains(target) || isNestedPanel(panel.current!.parentElement!, target));
  // biome-ignore lint/correctness/useExhaustiveDependencies: each view of a menu has its own first item
  useEffect(() => {
    const frame = requestAnimationFrame(() => firstItem(panel.current)?.focus({ preventScroll: true }));
    return () => cancelAnimationFrame(frame);
  }, [refocusKey]);
  return (
    <Base.Root
      open
      modal={false}
      highlightItemOnHover={!isTyping}
      onOpenChange={(_open, { reason, event }) => {
        if (reason !== "outside-press" || !belongsToMenu(event.target)) onClose(reason === "escape-key");
      }}
    >
      <Base.Portal>
        <Base.Positioner
          {...STOP_BUBBLING}
          // A menu opened from a popover counts as part of it.
          data-floating=""
          anchor={place}
          side={side}
          align={align}
          sideOffset={gap}
          collisionPadding={EDGE}
          // Anchored to a point, the menu shifts to fit; anchored to a button, it never covers the button.
          {...(!(anchor instanceof Element) && { collisionAvoidance: { side: "shift", align: "shift" } })}
          positionMethod="fixed"
          className={layer}
        >
          <Base.Popup
            ref={attachPanel}
            role={role}
            aria-label={label}
            finalFocus={false}
            onKeyDownCapture={ignoreUnknownWord}
            onKeyDown={onKeyDown}
            onFocus={onFocus}
            className={classes(
              "animate-appear max-h-[min(28rem,80vh,var(--available-height))] min-w-44 overflow-y-auto rounded-lg border bg-raised p-1 text-ink shadow-float focus-visible:outline-none",
              // Values such as addresses are longer than the names of commands.
              role === "listbox" ? "max-w-120" : "max-w-80",
              className,
            )}
          >
            <MenuRole value={role}>{children}</MenuRole>
          </Base.Popup>
        </Base.Positioner>
      </Base.Portal>
    </Base.Root>
  );
}

interface RowProps {
  disabled?: boolean;
  onSelect: () => void;
  children: ReactNode;
}

interface MenuItemProps extends RowProps {
  icon?: LucideIcon;
  /** A coloured dot in place of an icon. */
  dot?: string;
  /** If set, the item is a toggle. */
  checked?: boolean;
}

export function MenuItem({ icon: Icon, dot, checked, children, ...row }: MenuItemProps) {
  const kind =
    checked === undefined ? { role: "menuitem" } : { role: "menuitemcheckbox", "aria-checked": checked };
  return (
    <Row ariaProps={kind} {...row}>
      {Icon && <Icon aria-hidden className="size-4 shrink-0 text-muted" />}
      {dot && (
        <span className="grid size-4 shrink-0 place-items-center">
          <span className="size-2.5 rounded-full" style={{ background: dot }} />
        </span>
      )}
      <span className="min-w-0 flex-1 wrap-anywhere">{children}</span>
      {checked && <Check aria-hidden className="size-4 shrink-0 text-accent" />}
    </Row>
  );
}

interface MenuOptionProps extends RowProps {
  chosen: boolean;
  icon?: LucideIcon;
}

/** One of several values. */
export function MenuOption({ chosen, icon: Icon, children, ...row }: MenuOptionProps) {
  const kind =
    useContext(MenuRole) === "menu"
      ? { role: "menuitemradio", "aria-checked": chosen }
      : { role: "option", "aria-selected": chosen };
  return (
    <Row ariaProps={kind} {...row}>
      {Icon && <Icon aria-hidden className="size-4 shrink-0 text-muted" />}
      {/* Never truncated: two addresses of one person may differ only at the end. */}
      <span className="min-w-0 flex-1 wrap-anywhere">{children}</span>
      <Check aria-hidden className={classes("size-4 shrink-0 text-accent", !chosen && "invisible")} />
    </Row>
  );
}

function Row({ ariaProps, disabled, onSelect, children }: RowProps & { ariaProps: { role: string } }) {
  // Not a library item, since the arrow keys would stop on it.
  if (disabled) {
    return (
      <div {...ariaProps} aria-disabled className={classes(MENU_ROW_CLASSES, "opacity-45")}>
        {children}
      </div>
    );
  }
  return (
    <Base.Item
      {...ariaProps}
      closeOnClick={false}
      onClick={onSelect}
      className={classes(MENU_ROW_CLASSES, "data-highlighted:bg-hover")}
    >
      {children}
    </Base.Item>
  );
}

export function MenuSeparator() {
  return <hr className="mx-2 my-1" />;
}

export function MenuHeading({ children }: { children: ReactNode }) {
  return <div className="px-2.5 pt-2 pb-1 text-xs font-medium text-muted">{children}</div>;
}

interface MenuButtonProps {
  /** Draws the button; spread the given props on it. */
  button: PanelButtonProps["button"];
  /** The items; call `close` when one is chosen. */
  children: (close: () => void) => ReactNode;
  label: string;
}

/** A button with the menu that it opens. */
export function MenuButton({ button, children, label }: MenuButtonProps) {
  return (
    <PanelButton button={button} opens="menu">
      {(anchor, close) => (
        <Menu anchor={anchor} onClose={close} label={label}>
          {children(close)}
        </Menu>
      )}
    </PanelButton>
  );
}
