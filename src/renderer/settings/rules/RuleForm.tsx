import type { Rule } from "../../../common/records/rules";
import { useT } from "../../i18n/useT";
import { useStore } from "../../store/store";
import { Button } from "../../ui/Button";
import { Form } from "../../ui/Form";
import { ignoreEscape } from "../../ui/onEscape";
import { Select } from "../../ui/Select";
import { TextField } from "../../ui/TextField";
import { AccountSelect } from "../AccountSelect";
import type { OrderedList } from "../useOrderedList";
import { ActionRow, ConditionRow } from "./RuleRows";
import { withoutIncompleteRows } from "./ruleText";

/** The form for the rule that is being edited. */
export function RuleForm({ rules }: { rules: OrderedList<Rule> }) {
  const t = useT();
  const rule = rules.edited!;
  const { conditions, actions } = rule;
  const change = (patch: Partial<Rule>) => rules.edit({ ...rule, ...patch });
  const save = async () => {
    const { showToast } = useStore.getState();
    const complete = withoutIncompleteRows(rule);
    if (complete.conditions.length === 0) showToast(t("rules.needCondition"));
    else if (complete.actions.length === 0) showToast(t("rules.needAction"));
    else await rules.save(complete);
  };
  return (
    <Form
      onSubmit={save}
      // The form may hold a lot of typing, so only its own button discards it.
      onKeyDown={ignoreEscape}
      className="flex flex-col gap-2.5 py-3.5 text-sm"
    >
      <div className="flex items-center gap-2">
        <TextField
          // Not when the user comes back to a half-written one.
          autoFocus={!rule.name}
          placeholder={t("rules.namePlaceholder")}
          value={rule.name}
          onChange={(event) => change({ name: event.target.value })}
        />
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
          // biome-ignore lint/suspicious/noArrayIndexKey: rows are identified only by their position
          key={index}
          condition={condition}
          onChange={(next) => change({ conditions: conditions.with(index, next) })}
          onRemove={
            conditions.length > 1 ? () => change({ conditions: conditions.toSpliced(index, 1) }) : null
          }
        />
      ))}
      <AddRowButton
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
      <AddRowButton
        text={t("rules.addAction")}
        onClick={() => change({ actions: [...actions, { kind: "star" }] })}
      />
      <div className="flex gap-2 pt-1">
        <Button type="submit" variant="primary">
          {t("rules.save")}
        </Button>
        <Button onClick={() => rules.edit(null)}>{t("common.cancel")}</Button>
      </div>
    </Form>
  );
}

function AddRowButton({ text, onClick }: { text: string; onClick: () => void }) {
  return (
    <Button variant="quiet" size="sm" onClick={onClick} className="-ml-2.5 self-start">
      {text}
    </Button>
  );
}
