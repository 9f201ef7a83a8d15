import type { MessageKey } from "../../../common/i18n/english";
import type { Folder } from "../../../common/records/accounts";
import type { Label } from "../../../common/records/labels";
import type { Rule, RuleAction, RuleActionKind, RuleField } from "../../../common/records/rules";
import type { Translate } from "../../i18n/useT";
import { tabKey } from "../../store/tabs";

/** In the order of their menus. */
export const FIELD_ORDER: RuleField[] = ["from", "to", "subject", "body", "hasAttachment"];
export const ACTION_ORDER: RuleActionKind[] = [
  "move",
  "markRead",
  "star",
  "archive",
  "delete",
  "markSpam",
  "applyLabel",
  "setCategory",
];

export const fieldKey = (field: RuleField): MessageKey => `rules.field.${field}`;
export const actionKey = (kind: RuleActionKind): MessageKey => `rules.action.${kind}`;

/** Describes a rule in one sentence. */
export function describeRule(
  rule: Rule,
  { folders, labels }: { folders: Record<string, Folder[]>; labels: readonly Label[] },
  t: Translate,
): string {
  const conditions = rule.conditions.map(({ field, value }) =>
    field === "hasAttachment"
      ? t("rules.describe.hasAttachment")
      : t("rules.describe.cond", { field: t(fieldKey(field)).toLowerCase(), value }),
  );
  const describeAction = ({ kind, folderId, labelId, category }: RuleAction) => {
    if (kind === "move") {
      const folder = folders[rule.accountId ?? ""]?.find(({ id }) => id === folderId);
      return t("rules.describe.moveTo", { folder: folder?.path ?? t("rules.folderFallback") });
    }
    if (kind === "applyLabel") {
      return t("rules.describe.label", { label: labels.find(({ id }) => id === labelId)?.name ?? "?" });
    }
    if (kind === "setCategory" && category) return t("rules.describe.tab", { tab: t(tabKey(category)) });
    return t(actionKey(kind)).toLowerCase();
  };
  return t("rules.describe.sentence", {
    conds: conditions.join(t(rule.match === "any" ? "rules.describe.or" : "rules.describe.and")),
    acts: rule.actions.map(describeAction).join(", "),
  });
}

/** The rule without its incomplete rows. */
export function withoutIncompleteRows(rule: Rule): Rule {
  const argument = ({ kind, folderId, labelId, category }: RuleAction) => {
    if (kind === "move") return folderId;
    if (kind === "applyLabel") return labelId;
    return kind === "setCategory" ? category : true;
  };
  return {
    ...rule,
    conditions: rule.conditions.filter(({ field, value }) => field === "hasAttachment" || value.trim()),
    actions: rule.actions.filter((action) => Boolean(argument(action))),
  };
}
