import { useT } from "../i18n/useT";
import { plainAddress, shownAddress } from "../mailHtml/links";
import type { SuspiciousLink } from "../mailHtml/takeOverInput";
import { tellFailure } from "../toasts/tellFailure";
import { Button } from "../ui/Button";
import { Dialog } from "../ui/Dialog";

/** Asks before opening a link that shows one site and leads to another. */
export function LinkWarning({ link, onClose }: { link: SuspiciousLink; onClose: () => void }) {
  const t = useT();
  const open = () => {
    onClose();
    mail.shell.openExternal(link.href).catch(tellFailure);
  };
  return (
    <Dialog
      alert
      level="dialog"
      title={t("risk.banner.caution")}
      onClose={onClose}
      footer={
        <>
          <Button data-autofocus onClick={onClose}>
            {t("common.cancel")}
          </Button>
          <Button look="danger" onClick={open}>
            {t("common.open")}
          </Button>
        </>
      }
    >
      <p className="break-words whitespace-pre-line">
        {t("frame.mismatchedLink", { text: shownAddress(link.text), href: plainAddress(link.href) })}
      </p>
    </Dialog>
  );
}
