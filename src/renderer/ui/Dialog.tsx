import { X } from "lucide-react";
import { type KeyboardEvent, type ReactNode, useEffect, useId, useRef } from "react";
import { useT } from "../i18n/useT";
import { classes } from "./classes";
import { IconButton } from "./IconButton";

const FOCUSABLE =
  "button:not(:disabled), input:not(:disabled), textarea:not(:disabled), select:not(:disabled), a[href], [tabindex='0']";

interface DialogProps {
  title: ReactNode;
  /** Called for Escape, the close button and a press on the backdrop; absent, the dialog has to be answered. */
  onClose?: () => void;
  /** The buttons at the foot, the main one last. */
  footer?: ReactNode;
  /** Above the sheets of the page, or among them. */
  level?: "sheet" | "dialog";
  /** A warning to be answered; its contents are read out with the title. */
  alert?: boolean;
  /** False leaves the page's keys and focus as they are. */
  modal?: boolean;
  /** Tailwind width class. */
  width?: string;
  children?: ReactNode;
}

/**
 * Asks or shows something that comes before everything else. The focus starts on the element with `data-autofocus`
 * (else the first one), stays inside, and goes back where it was.
 */
export function Dialog({
  title,
  onClose,
  footer,
  level = "sheet",
  alert = false,
  modal = true,
  width = "max-w-md",
  children,
}: DialogProps) {
  const t = useT();
  const titleId = useId();
  const textId = useId();
  const panel = useRef<HTMLDivElement>(null);

  useEffect(() => {
    if (!modal) return;
    const before = document.activeElement;
    const element = panel.current!;
    const first = element.querySelector<HTMLElement>("[data-autofocus]") ?? element;
    first.focus({ preventScroll: true });
    return () => {
      if (before instanceof HTMLElement) before.focus({ preventScroll: true });
    };
  }, [modal]);

  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key === "Escape") {
      event.stopPropagation();
      onClose?.();
    }
    if (event.key === "Tab" && modal) keepFocusInside(panel.current!, event);
  };

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the backdrop only adds to the close button and Escape
    <div
      className={classes(
        "animate-appear fixed inset-0 grid place-items-center bg-backdrop p-6",
        level === "dialog" ? "z-50" : "z-40",
      )}
      onMouseDown={(event) => event.target === event.currentTarget && onClose?.()}
    >
      {/* biome-ignore-start lint/a11y: both roles are dialogs */}
      <div
        ref={panel}
        role={alert ? "alertdialog" : "dialog"}
        aria-modal={modal || undefined}
        aria-labelledby={titleId}
        aria-describedby={alert ? textId : undefined}
        tabIndex={-1}
        onKeyDown={onKeyDown}
        className={classes(
          "animate-rise flex max-h-full w-full flex-col overflow-hidden rounded-xl border bg-raised shadow-float focus-visible:outline-none",
          width,
        )}
      >
        <header className="flex items-start gap-3 px-5 pt-4 pb-2">
          <h2 id={titleId} className="min-w-0 flex-1 pt-0.5 text-lg font-semibold text-pretty">
            {title}
          </h2>
          {onClose && (
            <IconButton icon={X} label={t("common.closeEsc")} onClick={onClose} className="-mr-2" />
          )}
        </header>
        {children && (
          <div id={textId} className="min-h-0 flex-1 overflow-y-auto px-5 pt-1 pb-4 text-sm">
            {children}
          </div>
        )}
        {footer && <footer className="flex flex-wrap justify-end gap-2 px-5 pt-1 pb-4">{footer}</footer>}
      </div>
      {/* biome-ignore-end lint/a11y: both roles are dialogs */}
    </div>
  );
}

/** Tab goes round inside the panel. */
export function keepFocusInside(panel: Element, event: KeyboardEvent): void {
  const places = [...panel.querySelectorAll<HTMLElement>(FOCUSABLE)].filter(
    (place) => place.offsetParent !== null,
  );
  const edge = event.shiftKey ? places[0] : places.at(-1);
  const other = event.shiftKey ? places.at(-1) : places[0];
  if (!other) event.preventDefault();
  else if (document.activeElement === edge || !places.includes(document.activeElement as HTMLElement)) {
    event.preventDefault();
    other.focus();
  }
}
