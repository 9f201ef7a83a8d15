import { X } from "lucide-react";
import type { ReactNode } from "react";
import { useT } from "../i18n/useT";
import { classes } from "./classes";
import { IconButton } from "./IconButton";
import { Modal, type ModalProps, ModalText, ModalTitle } from "./Modal";

/**
 * With the `layer` "dialog" it covers open sheets. Whenever `refocusKey` changes, the focus goes to the
 * `data-autofocus` control again.
 */
interface DialogProps extends Pick<ModalProps, "onClose" | "layer" | "alert" | "refocusKey" | "onKeyDown"> {
  title: ReactNode;
  /** The buttons in the footer, the main one last. */
  footer?: ReactNode;
  /** The content is short and is read out with the title, as in an alert. */
  announcesContent?: boolean;
  /** Tailwind width class. */
  width?: string;
  children?: ReactNode;
}

/**
 * A modal dialog, open for as long as it is mounted:
 *
 *     <Dialog title="…" onClose={close} footer={<Button variant="primary" data-autofocus onClick={go}>…</Button>}>
 *
 * Use `ConfirmDialog` for a plain yes or no.
 */
export function Dialog({
  title,
  footer,
  announcesContent,
  width = "max-w-md",
  children,
  ...modal
}: DialogProps) {
  const t = useT();
  const { onClose, alert } = modal;
  const isAnnounced = alert || announcesContent;
  const Text = isAnnounced ? ModalText : "div";
  return (
    <Modal
      {...modal}
      className={classes(
        "animate-rise flex max-h-full w-full flex-col overflow-hidden rounded-xl border bg-raised break-words shadow-float [timeline-scope:--dialog]",
        width,
      )}
    >
      <header className="flex animate-more-above items-start gap-3 border-b border-transparent px-5 pt-4 pb-2 [animation-timeline:--dialog]">
        <ModalTitle className="min-w-0 flex-1 pt-0.5 text-lg font-semibold text-pretty">{title}</ModalTitle>
        {onClose && <IconButton icon={X} label={t("common.closeEsc")} onClick={onClose} className="-mr-2" />}
      </header>
      {children && (
        <Text
          {...(isAnnounced && { render: <div /> })}
          className="min-h-0 flex-1 overflow-y-auto px-5 pt-1 pb-3 text-sm [scroll-timeline:--dialog]"
        >
          {children}
        </Text>
      )}
      {footer && (
        <footer className="flex animate-more-below flex-wrap justify-end gap-2 border-t border-transparent px-5 pt-3 pb-4 [animation-timeline:--dialog]">
          {footer}
        </footer>
      )}
    </Modal>
  );
}
