import { useT } from "../i18n/useT";
import { askInDialog } from "../ui/ask";
import { Button } from "../ui/Button";
import { Dialog } from "../ui/Dialog";

/** Asks whether to send the pending letters and then restart. If the user declines, neither happens. */
export const askSendFirst = (pending: number): Promise<boolean> =>
  askInDialog((answer) => <SendFirst pending={pending} onAnswer={answer} />);

function SendFirst({ pending, onAnswer }: { pending: number; onAnswer: (send: boolean) => void }) {
  const t = useT();
  return (
    <Dialog
      alert
      title={t("updatePrompt.sendFirstTitle")}
      layer="dialog"
      onClose={() => onAnswer(false)}
      footer={
        <>
          <Button onClick={() => onAnswer(false)}>{t("updatePrompt.notNow")}</Button>
          <Button variant="primary" data-autofocus onClick={() => onAnswer(true)}>
            {t("updatePrompt.sendFirstOk")}
          </Button>
        </>
      }
    >
      {pending === 1 ? t("updatePrompt.sendFirstOne") : t("updatePrompt.sendFirstMany", { n: pending })}
    </Dialog>
  );
}
