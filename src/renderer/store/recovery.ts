import type { PageRecoveryState } from "../../common/records/suspects";
import { t } from "../i18n/t";
import { queueDrawing } from "../recovery/suspects";
import type { GetStore } from "./store";

/**
 * Reopens the letters that the last quit interrupted, which say so themselves. If this page replaces one that hung or
 * crashed, says that and reopens the letters that were open.
 */
export async function recoverLetters(get: GetStore): Promise<void> {
  const recovery = await mail.recovery.take();
  if (recovery) get().showToast(explain(recovery));
  const draftIds = recovery?.draftIds ?? (await mail.compose.listInterrupted());
  const drafts = await Promise.all(draftIds.map((id) => mail.compose.getDraft(id)));
  for (const draft of drafts) if (draft) await queueDrawing(() => get().openCompose(draft));
  // Only now that the letters are open again: the core sends a scheduled letter when it is due, unless it is in this
  // list.
  await mail.compose.setOpenDrafts(get().composers.map(({ id }) => id));
}

function explain({ culprit }: PageRecoveryState): string {
  if (!culprit) return t("recovery.reloaded");
  return t(`recovery.${culprit.kind}`, { name: "name" in culprit ? culprit.name : "" });
}
