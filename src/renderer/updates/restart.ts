import type { Draft } from "../../common/records/drafts";
import type { UpdateInstallResult } from "../../common/records/updates";
import { useStore } from "../store/store";
import { showFailure } from "../toasts/showFailure";
import { askSendFirst } from "./askSendFirst";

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
  return (await askSendFirst(pendingSends)) ? install({ sendNow: true }) : "cancelled";
}
