import type { AiRuntimeView } from "../../../common/records/localAi";
import { formatNumber } from "../../format/numbers";
import { useT } from "../../i18n/useT";
import { SettingGroup, SettingSwitch } from "../../settings/SettingRow";
import { SettingTextField } from "../../settings/SettingTextField";
import { useSettings } from "../../settings/useSettings";
import { useStore } from "../../store/store";
import { useResponse } from "../../store/useResponse";
import { SortExistingButton } from "../list/SortExistingButton";
import { editAiSettings } from "../shared/editAiSettings";
import { useSortStatus } from "../shared/useStatus";
import { useWindowLanguage } from "../shared/useTargetLanguage";
import { FeatureRow } from "./FeatureRow";
import { IndexSection } from "./IndexSection";
import { StyleRow } from "./StyleRow";

/** The settings for what AI may do, for which accounts, and with which model. */
export function AiSettings({ runtime }: { runtime: AiRuntimeView | null }) {
  const t = useT();
  const { ai } = useSettings();
  const accounts = useStore((state) => state.accounts);
  // While AI runs on this computer, each task can have a model of its own.
  const localRuntime = ai.mode === "local" ? runtime : null;
  return (
    <>
      <SettingGroup>
        <SettingSwitch
          anchor={null}
          label={t("ai.enable")}
          hint={t("ai.enableHint")}
          checked={ai.enabled}
          onChange={(enabled) => void editAiSettings({ enabled })}
        />
      </SettingGroup>
      {accounts.length > 0 && <Accounts />}
      <section className="pb-6">
        <h3 className="text-sm font-semibold">{t("ai.features")}</h3>
        <p className="pb-3 text-xs text-pretty text-muted">{t("aip.f.intro")}</p>
        <div className="divide-y rounded-lg border px-4">
          <FeatureRow name="summary" runs="autoOption" tasks={["summary"]} runtime={localRuntime}>
            <SettingSwitch
              anchor={null}
              label={t("ai.autoSummaries")}
              hint={t("ai.autoSummariesHint")}
              checked={ai.autoSummaries}
              onChange={(autoSummaries) => void editAiSettings({ autoSummaries })}
            />
          </FeatureRow>
          <FeatureRow name="draft" runs="click" tasks={["draft"]} runtime={localRuntime} />
          <FeatureRow name="rewrite" runs="click" tasks={["rewrite", "grammar"]} runtime={localRuntime} />
          <FeatureRow name="translate" runs="click" tasks={["translate"]} runtime={localRuntime}>
            <TranslationTarget />
          </FeatureRow>
          <FeatureRow name="nlSearch" runs="click" tasks={["nlSearch"]} runtime={localRuntime} />
          <FeatureRow name="askInbox" runs="click" tasks={["askInbox"]} runtime={localRuntime} />
          {/* Finds tasks, meetings and deadlines in a mail. */}
          <FeatureRow name="actions" runs="click" tasks={["actions"]} runtime={localRuntime} />
          <FeatureRow name="writingStyle" runs="click" tasks={["style"]} runtime={localRuntime}>
            {accounts.map(({ id, email }) => (
              <StyleRow key={id} accountId={id} email={email} />
            ))}
          </FeatureRow>
          <FeatureRow name="priorityInbox" runs="auto" tasks={["classify"]} runtime={localRuntime}>
            <PrioritySection />
          </FeatureRow>
          <FeatureRow name="followUps" runs="autoNoModel" tasks={[]} runtime={localRuntime} />
          <FeatureRow name="pluginTools" runs="plugin" tasks={["pluginSummary"]} runtime={localRuntime} />
        </div>
      </section>
      <IndexSection runtime={runtime} />
    </>
  );
}

/** Lets the user choose, per account, whether AI may read its mail. */
function Accounts() {
  const t = useT();
  const accounts = useStore((state) => state.accounts);
  const { mode, accounts: chosen } = useSettings().ai;
  const [status] = useResponse(() => mail.ai.status(), [mode, chosen, accounts]);
  return (
    <section className="pb-6">
      <h3 className="text-sm font-semibold">{t("ai.accounts")}</h3>
      <p className="pb-3 text-xs text-pretty text-muted">{t("ai.accountsHint")}</p>
      <div className="divide-y rounded-lg border px-4">
        {accounts.map(({ id, email }) => (
          <SettingSwitch
            key={id}
            anchor={null}
            label={email}
            checked={status?.accounts[id] ?? true}
            onChange={(on) => void editAiSettings((ai) => ({ accounts: { ...ai.accounts, [id]: on } }))}
          />
        ))}
      </div>
    </section>
  );
}

function TranslationTarget() {
  const t = useT();
  const { translateTo } = useSettings().ai;
  return (
    <SettingTextField
      anchor={null}
      label={t("ai.translateDefault")}
      hint={t("ai.translateDefaultHint")}
      value={translateTo}
      placeholder={useWindowLanguage()}
      onSave={(language) => void editAiSettings({ translateTo: language })}
    />
  );
}

function PrioritySection() {
  const t = useT();
  // The progress of labelling the inbox by priority.
  const status = useSortStatus();
  return (
    <div className="flex flex-wrap items-center gap-x-4 gap-y-2 py-3 text-sm">
      {status && (
        <p className="min-w-0 flex-1">
          {status.pending > 0
            ? t("ai.sort.pending", { n: formatNumber(status.pending) })
            : t("ai.sort.allSorted")}
        </p>
      )}
      <SortExistingButton status={status} />
    </div>
  );
}
