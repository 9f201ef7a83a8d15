import { useT } from "../i18n/useT";
import { Button } from "../ui/Button";
import { Dialog } from "../ui/Dialog";
import { sendAndRestart, useSendFirst } from "./restart";

export function SendFirstDialog() {
  const t = useT();
  const pending = useSendFirst((state) => state.pending);
  if (pending === null) return null;
  const close = () => useSendFirst.setState({ pending: null });
  return (
    <Dialog
      title={t("updatePrompt.sendFirstTitle")}
      level="dialog"
      onClose={close}
      footer={
        <>
          <Button onClick={close}>{t("updatePrompt.notNow")}</Button>
          <Button look="primary" data-autofocus onClick={sendAndRestart}>
            {t("updatePrompt.sendFirstOk")}
          </Button>
        </>
      }
    >
      {pending === 1 ? t("updatePrompt.sendFirstOne") : t("updatePrompt.sendFirstMany", { n: pending })}
    </Dialog>
  );
}
