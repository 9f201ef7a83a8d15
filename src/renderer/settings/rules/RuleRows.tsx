import { X } from "lucide-react";
import { INBOX_CATEGORIES } from "../../../common/records/categories";
import type { RuleAction, RuleCondition } from "../../../common/records/rules";
import { useT } from "../../i18n/useT";
import { useStore } from "../../store/store";
import { tabKey } from "../../store/tabs";
import { IconButton } from "../../ui/IconButton";
import { Select } from "../../ui/Select";
import { TextField } from "../../ui/TextField";
import { ACTION_ORDER, actionKey, FIELD_ORDER, fieldKey } from "./ruleText";

function RemoveRowButton({ onRemove }: { onRemove: (() => void) | null }) {
  const t = useT();
  return (
    <IconButton
      icon={X}
      label={t("common.remove")}
      aria-disabled={!onRemove}
      data-ignore-double-click
      onClick={() => onRemove?.()}
    />
  );
}

interface ConditionRowProps {
  condition: RuleCondition;
  onChange: (condition: RuleCondition) => void;
  onRemove: (() => void) | null;
}

export function ConditionRow({ condition, onChange, onRemove }: ConditionRowProps) {
  const t = useT();
  const { field, value } = condition;
  return (
    <div className="flex items-center gap-2">
      <Select
        className="h-9 w-44"
        label={t("rules.if")}
        value={field}
        options={FIELD_ORDER.map((name) => ({ value: name, label: t(fieldKey(name)) }))}
        onChange={(name) => onChange({ field: name, value })}
      />
      <div className="min-w-0 flex-1">
        {field !== "hasAttachment" && (
          <TextField
            placeholder={t("rules.textPlaceholder")}
            value={value}
            onChange={(event) => onChange({ field, value: event.target.value })}
          />
        )}
      </div>
      <RemoveRowButton onRemove={onRemove} />
    </div>
  );
}

interface ActionRowProps {
  action: RuleAction;
  accountId: string | null;
  onChange: (action: RuleAction) => void;
  onRemove: (() => void) | null;
}

export function ActionRow({ action, accountId, onChange, onRemove }: ActionRowProps) {
  const t = useT();
  const hasLabels = useStore((state) => state.labels.length > 0);
  const kinds = ACTION_ORDER.map((kind) => {
    const disabledNote =
      kind === "move" && accountId === null
        ? t("rules.pickAccount")
        : kind === "applyLabel" && !hasLabels
          ? t("rules.noLabels")
          : "";
    return { value: kind, label: t(actionKey(kind)) + disabledNote, disabled: disabledNote !== "" };
  });
  return (
    <div className="flex items-center gap-2">
      <Select
        className="h-9 w-44"
        label={t("rules.thenMenu")}
        value={action.kind}
        options={kinds}
        onChange={(kind) => onChange({ kind })}
      />
      <div className="flex min-w-0 flex-1">
        <Argument action={action} accountId={accountId} onChange={onChange} />
      </div>
      <RemoveRowButton onRemove={onRemove} />
    </div>
  );
}

/** The folder, label or tab that an action needs. */
function Argument({ action, accountId, onChange }: Omit<ActionRowProps, "onRemove">) {
  const t = useT();
  const labels = useStore((state) => state.labels);
  const folders = useStore((state) => state.folders[accountId ?? ""]);
  const { kind } = action;
  const choices = {
    move: {
      placeholder: t("rules.chooseFolder"),
      value: action.folderId,
      options: (folders ?? []).map(({ id, path }) => ({ value: id, label: path })),
      toAction: (folderId: string) => ({ kind, ...(folderId && { folderId }) }),
    },
    applyLabel: {
      placeholder: t("rules.chooseLabel"),
      value: action.labelId,
      options: labels.map(({ id, name }) => ({ value: id, label: name })),
      toAction: (labelId: string) => ({ kind, ...(labelId && { labelId }) }),
    },
    setCategory: {
      placeholder: t("rules.chooseTab"),
      value: action.category,
      options: INBOX_CATEGORIES.map((tab) => ({ value: tab as string, label: t(tabKey(tab)) })),
      toAction: (tab: string) => {
        const category = INBOX_CATEGORIES.find((one) => one === tab);
        return { kind, ...(category && { category }) };
      },
    },
  };
  if (!(kind in choices)) return null;
  const { placeholder, value, options, toAction } = choices[kind as keyof typeof choices];
  return (
    <Select
      className="h-9 w-full"
      label={placeholder}
      value={value ?? ""}
      options={[{ value: "", label: placeholder }, ...options]}
      onChange={(chosen) => onChange(toAction(chosen))}
    />
  );
}
