import { Play, Plus } from "lucide-react";
import type { Rule } from "../../../common/records/rules";
import { formatNumber } from "../../format/numbers";
import { useT } from "../../i18n/useT";
import { useStore } from "../../store/store";
import { Button } from "../../ui/Button";
import { Checkbox } from "../../ui/Checkbox";
import { useBusy } from "../../ui/useBusy";
import { OrderedRow, OrderedRows } from "../OrderedRow";
import { SettingBlock } from "../SettingRow";
import { useOrderedList } from "../useOrderedList";
import { RuleForm } from "./RuleForm";
import { describeRule } from "./ruleText";

const NEW_RULE: Rule = {
  id: "",
  accountId: null,
  name: "",
  enabled: true,
  match: "all",
  conditions: [{ field: "from", value: "" }],
  actions: [{ kind: "markRead" }],
  position: 0,
  createdAt: "",
};

export function RulesPage() {
  const t = useT();
  const rules = useOrderedList("rules", mail.rules);
  const folders = useStore((state) => state.folders);
  const labels = useStore((state) => state.labels);
  return (
    <SettingBlock anchor="rules" title="">
      <OrderedRows list={rules} form={<RuleForm rules={rules} />} emptyText={t("rules.empty")}>
        {(rule, index) => (
          <OrderedRow
            list={rules}
            index={index}
            text={describeRule(rule, { folders, labels }, t)}
            isFaint={!rule.enabled}
            deleteQuestion={t("rules.confirmDelete")}
          >
            <Checkbox
              checked={rule.enabled}
              label={t(rule.enabled ? "rules.enabled" : "rules.disabled")}
              data-tip={t(rule.enabled ? "rules.enabled" : "rules.disabled")}
              onClick={() => void rules.save({ ...rule, enabled: !rule.enabled })}
            />
          </OrderedRow>
        )}
      </OrderedRows>
      <div className="flex gap-2 pt-3">
        <Button icon={Plus} disabled={rules.edited !== null} onClick={() => rules.edit(NEW_RULE)}>
          {t("rules.new")}
        </Button>
        <RunNow disabled={rules.items.length === 0} />
      </div>
    </SettingBlock>
  );
}

function RunNow({ disabled }: { disabled: boolean }) {
  const t = useT();
  const [running, run] = useBusy();
  const applyRules = async () => {
    const n = await mail.rules.runNow();
    const text = n === 0 ? "rules.noneMatched" : n === 1 ? "rules.applied" : "rules.appliedPlural";
    useStore.getState().showToast(t(text, { n: formatNumber(n) }));
  };
  return (
    <Button
      icon={Play}
      disabled={disabled || running}
      data-tip={t("rules.runNowTitle")}
      onClick={() => void run(applyRules)}
    >
      {t(running ? "rules.running" : "rules.runNow")}
    </Button>
  );
}
