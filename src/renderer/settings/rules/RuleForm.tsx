import { X } from "lucide-react";
import { INBOX_CATEGORIES } from "../../../common/records/categories";
import type { Rule, RuleAction, RuleCondition } from "../../../common/records/rules";
import { useT } from "../../i18n/useT";
import { useStore } from "../../store/store";
import { tabKey } from "../../store/tabs";
import { Button } from "../../ui/Button";
import { IconButton } from "../../ui/IconButton";
import { Select } from "../../ui/Select";
import { TextField } from "../../ui/TextField";
import { AccountSelect } from "../AccountSelect";
import { ACTION_ORDER, actionKey, FIELD_ORDER, fieldKey } from "./ruleText";

interface RuleFormProps {
  rule: Rule;
  onChange: (rule: Rule) => void;
  onSave: () => void;
  onCancel: () => void;
}

export function RuleForm({ rule, onChange, onSave, onCancel }: RuleFormProps) {
  const t = useT();
  const change = (patch: Partial<Rule>) => onChange({ ...rule, ...patch });
  const { conditions, actions } = rule;
  return (
    <form
      onSubmit={(event) => {
        event.preventDefault();
        onSave();
      }}
      className="flex flex-col gap-2.5 py-3.5 text-sm"
    >
      <div className="flex items-center gap-2">
        <div className="min-w-0 flex-1">
          <TextField
            autoFocus
            aria-label={t("rules.namePlaceholder")}
            placeholder={t("rules.namePlaceholder")}
            value={rule.name}
            onChange={(event) => change({ name: event.target.value })}
          />
        </div>
        <AccountSelect
          value={rule.accountId}
          onChange={(accountId) =>
            // Folders belong to one account; labels and tabs to all.
            change({ accountId, actions: actions.map(({ folderId: _, ...action }) => action) })
          }
        />
      </div>
      <div className="flex items-center gap-2">
        {t("rules.if")}
        <Select
          className="min-w-0!"
          label={t("rules.if")}
          value={rule.match}
          options={[
            { value: "all", label: t("rules.matchAll") },
            { value: "any", label: t("rules.matchAny") },
          ]}
          onChange={(match) => change({ match })}
        />
        {t("rules.ofTheseMatch")}
      </div>
      {conditions.map((condition, index) => (
        <ConditionRow
          // biome-ignore lint/suspicious/noArrayIndexKey: rows have no identity but their place
          key={index}
          condition={condition}
          onChange={(next) => change({ conditions: conditions.with(index, next) })}
          onRemove={
            conditions.length > 1 ? () => change({ conditions: conditions.toSpliced(index, 1) }) : null
          }
        />
      ))}
      <AddRow
        text={t("rules.addCondition")}
        onClick={() => change({ conditions: [...conditions, { field: "subject", value: "" }] })}
      />
      <p>{t("rules.then")}</p>
      {actions.map((action, index) => (
        <ActionRow
          // biome-ignore lint/suspicious/noArrayIndexKey: as above
          key={index}
          action={action}
          accountId={rule.accountId}
          onChange={(next) => change({ actions: actions.with(index, next) })}
          onRemove={actions.length > 1 ? () => change({ actions: actions.toSpliced(index, 1) }) : null}
        />
      ))}
      <AddRow
        text={t("rules.addAction")}
        onClick={() => change({ actions: [...actions, { kind: "star" }] })}
      />
      <div className="flex gap-2 pt-1">
        <Button type="submit" look="primary">
          {t("rules.save")}
        </Button>
        <Button onClick={onCancel}>{t("common.cancel")}</Button>
      </div>
    </form>
  );
}

function AddRow({ text, onClick }: { text: string; onClick: () => void }) {
  return (
    <Button look="quiet" size="sm" onClick={onClick} className="self-start">
      {text}
    </Button>
  );
}

function RemoveRow({ onRemove }: { onRemove: (() => void) | null }) {
  const t = useT();
  return <IconButton icon={X} label={t("common.remove")} disabled={!onRemove} onClick={() => onRemove?.()} />;
}

interface ConditionRowProps {
  condition: RuleCondition;
  onChange: (condition: RuleCondition) => void;
  onRemove: (() => void) | null;
}

function ConditionRow({ condition, onChange, onRemove }: ConditionRowProps) {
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
            aria-label={t("rules.textPlaceholder")}
            placeholder={t("rules.textPlaceholder")}
            value={value}
            onChange={(event) => onChange({ field, value: event.target.value })}
          />
        )}
      </div>
      <RemoveRow onRemove={onRemove} />
    </div>
  );
}

interface ActionRowProps {
  action: RuleAction;
  accountId: string | null;
  onChange: (action: RuleAction) => void;
  onRemove: (() => void) | null;
}

function ActionRow({ action, accountId, onChange, onRemove }: ActionRowProps) {
  const t = useT();
  const hasLabels = useStore((state) => state.labels.length > 0);
  const kinds = ACTION_ORDER.map((kind) => {
    const missing =
      kind === "move" && accountId === null
        ? t("rules.pickAccount")
        : kind === "applyLabel" && !hasLabels
          ? t("rules.noLabels")
          : "";
    return { value: kind, label: t(actionKey(kind)) + missing, disabled: missing !== "" };
  });
  return (
    <div className="flex items-center gap-2">
      <Select
        className="h-9 w-44"
        label={t("rules.then")}
        value={action.kind}
        options={kinds}
        onChange={(kind) => onChange({ kind })}
      />
      <div className="flex min-w-0 flex-1">
        <Argument action={action} accountId={accountId} onChange={onChange} />
      </div>
      <RemoveRow onRemove={onRemove} />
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
      none: t("rules.chooseFolder"),
      value: action.folderId,
      options: (folders ?? []).map(({ id, path }) => ({ value: id, label: path })),
      choose: (folderId: string) => ({ kind, ...(folderId && { folderId }) }),
    },
    applyLabel: {
      none: t("rules.chooseLabel"),
      value: action.labelId,
      options: labels.map(({ id, name }) => ({ value: id, label: name })),
      choose: (labelId: string) => ({ kind, ...(labelId && { labelId }) }),
    },
    setCategory: {
      none: t("rules.chooseTab"),
      value: action.category,
      options: INBOX_CATEGORIES.map((tab) => ({ value: tab as string, label: t(tabKey(tab)) })),
      choose: (tab: string) => {
        const category = INBOX_CATEGORIES.find((one) => one === tab);
        return { kind, ...(category && { category }) };
      },
    },
  };
  if (!(kind in choices)) return null;
  const { none, value, options, choose } = choices[kind as keyof typeof choices];
  return (
    <Select
      className="h-9 w-full"
      label={none}
      value={value ?? ""}
      options={[{ value: "", label: none }, ...options]}
      onChange={(chosen) => onChange(choose(chosen))}
    />
  );
}
