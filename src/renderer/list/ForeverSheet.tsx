import { formatNumber } from "../format/numbers";
import { useT } from "../i18n/useT";
import type { ForeverRequest } from "../store/state";
import { useStore } from "../store/store";
import { Button } from "../ui/Button";
import { Dialog } from "../ui/Dialog";
import { Spinner } from "../ui/Spinner";
import { useBusy } from "../ui/useBusy";

/** Asks for confirmation before deleting permanently. */
export function ForeverSheet() {
  const request = useStore((state) => state.foreverFor);
  return request && <OpenSheet request={request} />;
}

function OpenSheet({ request }: { request: ForeverRequest }) {
  const t = useT();
  const { closeForever, confirmForever } = useStore.getState();
  // Before Trash is emptied, the servers are asked what else is there.
  const [busy, run] = useBusy();
  const title =
    request.mode === "selectAll"
      ? t("forever.titleMany", { n: formatNumber(request.count) })
      : t(request.role === "spam" ? "forever.emptySpam" : "forever.emptyTrash");
  return (
    <Dialog
      alert
      width="max-w-sm"
      title={title}
      onClose={closeForever}
      footer={
        <>
          <Button onClick={closeForever}>{t("common.cancel")}</Button>
          <Button
            variant="danger"
            data-autofocus
            aria-disabled={busy}
            onClick={() => busy || run(confirmForever)}
          >
            {busy && <Spinner className="text-current!" />}
            {t("forever.delete")}
          </Button>
        </>
      }
    >
      <p className="text-muted">{t("forever.explain")}</p>
    </Dialog>
  );
}
