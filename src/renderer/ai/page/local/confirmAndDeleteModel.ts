import { t } from "../../../i18n/t";
import { askConfirm } from "../../../ui/ask";

/** Removes a downloaded model when the user agrees. */
export async function confirmAndDeleteModel(id: string, name: string): Promise<void> {
  if (await askConfirm(t("aip.deleteConfirm", { name }), t("aip.models.delete"))) {
    await mail.ai.modelDelete(id);
  }
}
