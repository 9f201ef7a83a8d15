import { useT } from "../i18n/useT";
import type { SuspiciousLink } from "../mailHtml/handleFrameInput";
import { linkTextForWarning, urlForWarning } from "../mailHtml/links";
import { showFailure } from "../toasts/showFailure";
import { Button } from "../ui/Button";
import { Dialog } from "../ui/Dialog";

/** Asks before opening a link that shows one site and leads to another. */
export function LinkWarning({ link, onClose }: { link: SuspiciousLink; onClose: () => void }) {
  const t = useT();
  const open = () => {
    onClose();
    mail.shell.openExternal(link.href).catch(showFailure);
  };
  return (
    <Dialog
      alert
      layer="dialog"
      title={t("risk.banner.caution")}
      onClose={onClose}
      footer={
        <>
          <Button data-autofocus onClick={onClose}>
            {t("common.cancel")}
          </Button>
          <Button variant="danger" onClick={open}>
            {t("common.open")}
          </Button>
        </>
      }
    >
      <p className="break-words whitespace-pre-line">
        {t("frame.mismatchedLink", { text: linkTextForWarning(link.text), href: urlForWarning(link.href) })}
      </p>
    </Dialog>
  );
}
