import { Dialog as Base } from "@base-ui/react/dialog";
import {
  type KeyboardEventHandler,
  type MouseEventHandler,
  type ReactNode,
  type SyntheticEvent,
  useCallback,
  useLayoutEffect,
} from "react";
import { classes } from "./classes";
import { ErrorBoundary } from "./ErrorBoundary";
import { useModalStack } from "./openModals";
import { useReturnFocus } from "./returnFocus";
import { STOP_BUBBLING } from "./stopBubbling";

export interface ModalProps {
  /** Called on Escape and on a click outside the panel. Without it the modal has to be answered. */
  onClose?: () => void;
  /** If false, only Escape closes it, not a click outside the panel. */
  closesOnOutsideClick?: boolean;
  /** Its accessible name, if it contains no `ModalTitle`. */
  label?: string;
  /** A warning to be answered; a `ModalText` inside is read out with the title. */
  alert?: boolean;
  /** A "dialog" covers open sheets; a "sheet" doesn't. */
  layer?: "sheet" | "dialog";
  /** Whenever it changes, the focus goes to the `data-autofocus` control again. */
  refocusKey?: unknown;
  /** Keys pressed inside; none of them reaches the page behind. */
  onKeyDown?: KeyboardEventHandler;
  onClick?: MouseEventHandler;
  /** The panel's position in the window. */
  position?: string;
  /** The backdrop's classes. */
  backdrop?: string;
  /** The panel's classes. */
  className?: string;
  children: ReactNode;
}

/**
 * The base of everything that blocks the rest of the window. It is open for as long as it is mounted:
 *
 *     {isOpen && <Modal label="…" onClose={() => setIsOpen(false)}>…</Modal>}
 *
 * The focus starts on the control with `data-autofocus` (or else on the panel), stays inside, and is restored
 * on close. Most callers want `Dialog`, which adds a title, a close button and a footer. To ask a question
 * from outside a component, see `ask.tsx`.
 */
export function Modal({
  onClose,
  closesOnOutsideClick = true,
  label,
  alert = false,
  layer = "sheet",
  refocusKey,
  onKeyDown,
  onClick,
  position = "grid place-items-center p-6",
  backdrop = "bg-backdrop",
  className,
  children,
}: ModalProps) {
  const { panel, attachPanel } = useReturnFocus();
  const isTopmost = useModalStack();
  const zIndex = layer === "dialog" ? "z-50" : "z-40";

  const setUpPanel = useCallback(
    (element: HTMLDivElement | null) => {
      const detachPanel = attachPanel(element);
      // Immediately, not a frame later: the user may already be pressing the next key.
      focusFirst(element);
      return detachPanel;
    },
    [attachPanel],
  );
  // biome-ignore lint/correctness/useExhaustiveDependencies: each step has its own first control
  useLayoutEffect(() => {
    focusFirst(panel.current);
  }, [refocusKey]);

  return (
    <Base.Root
      open
      // Nothing behind scrolls anyway, so there is no need to lock it.
      modal="trap-focus"
      disablePointerDismissal={!closesOnOutsideClick}
      onOpenChange={(_open, details) => {
        // The parent decides whether it closes.
        details.cancel();
        // The second of two clicks is still meant for the button that opened it.
        const isSecondClick = "detail" in details.event && details.event.detail > 1;
        if (isTopmost() && !isSecondClick) onClose?.();
      }}
    >
      <Base.Portal>
        <Base.Backdrop forceRender className={classes("animate-appear fixed inset-0", zIndex, backdrop)} />
        <Base.Viewport
          {...STOP_BUBBLING}
          // Lets `strayClicks.ts` ignore the second click of a double-click that closed the modal.
          data-cover
          // The library listens for Tab on the document.
          onKeyDown={(event) => event.key !== "Tab" && event.stopPropagation()}
          onMouseDown={(event) => {
            event.stopPropagation();
            // A click outside the panel doesn't take the focus from it.
            if (isBeside(event)) event.preventDefault();
          }}
          onClick={(event) => event.stopPropagation()}
          className={classes("fixed inset-0", zIndex, position)}
        >
          <Base.Popup
            ref={setUpPanel}
            initialFocus={false}
            finalFocus={false}
            role={alert ? "alertdialog" : "dialog"}
            aria-modal
            {...(label && { "aria-label": label })}
            onKeyDown={onKeyDown}
            onClick={onClick}
            className={classes("focus-visible:outline-none", className)}
          >
            <ErrorBoundary onClose={onClose}>{children}</ErrorBoundary>
          </Base.Popup>
        </Base.Viewport>
      </Base.Portal>
    </Base.Root>
  );
}

/** The heading that names the modal. */
export const ModalTitle = Base.Title;
/** The text that an alert reads out after its title. */
export const ModalText = Base.Description;

const isBeside = (event: SyntheticEvent) => event.target === event.currentTarget;

function focusFirst(panel: HTMLElement | null): void {
  const first = panel?.querySelector<HTMLElement>("[data-autofocus]:not(:disabled)") ?? panel;
  first?.focus({ preventScroll: true });
}
