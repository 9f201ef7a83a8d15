import type { ReactNode } from "react";
import { useT } from "../i18n/useT";
import { Button } from "./Button";
import { Dialog } from "./Dialog";

export interface ConfirmDialogProps {
  title: ReactNode;
  /** The label of the confirm button. */
  confirmLabel: string;
  onConfirm: () => void;
  onClose: () => void;
  /** The action loses nothing, so the button isn't styled as a warning. */
  harmless?: boolean;
  cancelLabel?: string;
  /** A warning to be answered. */
  alert?: boolean;
  children?: ReactNode;
}

export function ConfirmDialog({
  title,
  confirmLabel,
  onConfirm,
  onClose,
  harmless,
  cancelLabel,
  alert,
  children,
}: ConfirmDialogProps) {
  const t = useT();
  return (
    <Dialog
      title={title}
      // Covers the dialog that it was opened from, if any.
      layer="dialog"
      alert={alert}
      announcesContent
      onClose={onClose}
      footer={
        <>
          <Button onClick={onClose}>{cancelLabel ?? t("common.cancel")}</Button>
          <Button
            variant={harmless ? "primary" : "danger"}
            data-autofocus
            onClick={() => {
              onClose();
              onConfirm();
            }}
          >
            {confirmLabel}
          </Button>
        </>
      }
    >
      {children}
    </Dialog>
  );
}
