import { t } from "../../i18n/t";
import { isLockedError } from "../../store/explainError";
import { useStore } from "../../store/store";
import { aiErrorInfo } from "./failures";

/**
 * Shows a notice saying why an AI request failed, with a link to the AI page if the cause can be fixed there.
 * `beforeOpen` makes room for that page.
 */
export function showAiFailure(error: unknown, beforeOpen?: () => void): void {
  if (isLockedError(error)) return;
  const { message, isFixableOnAiPage } = aiErrorInfo(error, t);
  const { showToast, setRoute } = useStore.getState();
  const setUp = () => {
    beforeOpen?.();
    setRoute("ai");
  };
  showToast(message, isFixableOnAiPage ? { label: t("ai.setup"), run: setUp } : null);
}
