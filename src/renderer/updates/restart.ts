import type { Draft } from "../../common/records/drafts";
import type { UpdateInstallResult } from "../../common/records/updates";
import { t } from "../i18n/t";
import { useStore } from "../store/store";
import { showFailure } from "../toasts/showFailure";
import { askConfirm } from "../ui/ask";

function hasContent({ to, cc, bcc, subject, text, attachments }: Draft): boolean {
  const parts = [...to, ...cc, ...bcc, ...attachments];
  return parts.length > 0 || `${subject}${text}`.trim() !== "";
}

/**
 * Restarts into the downloaded update once open drafts are saved. Asks first if letters are waiting to be
 * sent. If the user declines or something fails, nothing changes and the update stays ready.
 */
export async function requestRestart(): Promise<"restarting" | "not-ready" | "cancelled" | undefined> {
  try {
    const { toStoredDraft } = await import("../compose/toOutgoing");
    for (const draft of useStore.getState().composers.filter(hasContent)) {
      await mail.compose.saveDraft(toStoredDraft(draft));
    }
    return await install({ sendNow: false });
  } catch (error) {
    showFailure(error);
    return undefined;
  }
}

async function install(options: { sendNow: boolean }): Promise<"restarting" | "not-ready" | "cancelled"> {
  const { started, pendingSends }: UpdateInstallResult = await mail.security.updateInstall(options);
  if (started) return "restarting";
  if (pendingSends === 0) return "not-ready";
  // If the user declines, the letters aren't sent either.
  const isSending = await askConfirm(t("updatePrompt.sendFirstTitle"), t("updatePrompt.sendFirstOk"), {
    harmless: true,
    alert: true,
    cancelLabel: t("updatePrompt.notNow"),
    children:
      pendingSends === 1
        ? t("updatePrompt.sendFirstOne")
        : t("updatePrompt.sendFirstMany", { n: pendingSends }),
  });
  return isSending ? install({ sendNow: true }) : "cancelled";
}
