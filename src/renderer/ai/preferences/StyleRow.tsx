import { numericDate } from "../../format/dates";
import { useT } from "../../i18n/useT";
import { useStore } from "../../store/store";
import { useResponse } from "../../store/useResponse";
import { showFailure } from "../../toasts/showFailure";
import { Button } from "../../ui/Button";
import { Spinner } from "../../ui/Spinner";
import { useBusy } from "../../ui/useBusy";
import { showAiFailure } from "../shared/showAiFailure";

/** The writing style that AI has learned for one account. */
export function StyleRow({ accountId, email }: { accountId: string; email: string }) {
  const t = useT();
  const [style, reload] = useResponse(() => mail.ai.styleGet(accountId), [accountId]);
  const [learning, run] = useBusy(showAiFailure);

  const learn = async () => {
    await mail.ai.styleBuild(accountId);
    reload();
    useStore.getState().showToast(t("ai.styleBuilt"));
  };
  const forget = () => mail.ai.styleClear(accountId).then(reload, showFailure);
  return (
    <div className="py-2 text-sm">
      <div className="flex flex-wrap items-center gap-x-3 gap-y-1.5">
        <span className="min-w-40 flex-1">
          <span className="block truncate">{email}</span>
          <span className="block text-xs text-muted">
            {style
              ? t("ai.styleFrom", { n: style.samples, when: numericDate(style.builtAt) })
              : t("ai.styleNone")}
          </span>
        </span>
        <Button
          size="sm"
          aria-label={`${t(style ? "ai.styleRebuild" : "ai.styleBuild")}: ${email}`}
          disabled={learning}
          onClick={() => void run(learn)}
        >
          {learning && <Spinner />}
          {t(style ? "ai.styleRebuild" : "ai.styleBuild")}
        </Button>
        {style && (
          <Button size="sm" aria-label={`${t("common.remove")}: ${email}`} onClick={() => void forget()}>
            {t("common.remove")}
          </Button>
        )}
      </div>
      {style && <p className="selectable pt-1 text-xs text-pretty text-muted">{style.profile}</p>}
    </div>
  );
}
