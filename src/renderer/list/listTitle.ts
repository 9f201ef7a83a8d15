import type { Label } from "../../common/records/labels";
import type { Translate } from "../i18n/useT";
import type { MailView } from "../store/state";

/** The title above a view's rows. */
export function listTitle(view: MailView, labels: Label[], t: Translate): string {
  switch (view.kind) {
    case "search":
      return t("list.searchTitle", { query: view.query });
    case "aisearch":
      return t("ai.aiSearchTitle");
    case "priority":
      return t("ai.priority");
    case "snoozed":
      return t("folder.snoozed");
    case "label":
      return labels.find((label) => label.id === view.labelId)?.name ?? t("labels.section");
    case "role":
      return t(`folder.${view.role}`);
    case "folder":
      return t("folder.custom");
  }
}
