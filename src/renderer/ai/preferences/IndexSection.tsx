import { Database, Download } from "lucide-react";
import type { IndexStatus } from "../../../common/records/ai";
import type { AiRuntimeView } from "../../../common/records/localAi";
import { formatBytes } from "../../format/numbers";
import { useT } from "../../i18n/useT";
import { SettingSwitch } from "../../settings/SettingRow";
import { useSettings } from "../../settings/useSettings";
import { useStore } from "../../store/store";
import { askConfirm } from "../../ui/ask";
import { Button } from "../../ui/Button";
import { Spinner } from "../../ui/Spinner";
import { DownloadProgress } from "../page/local/ModelRow";
import { AiErrorNotice } from "../shared/AiErrorNotice";
import { editAiSettings } from "../shared/editAiSettings";
import { aiErrorInfo } from "../shared/failures";
import { IndexProgressText } from "../shared/IndexProgressText";
import { showAiFailure } from "../shared/showAiFailure";
import { useIndexStatus } from "../shared/useStatus";

const EMBEDDER_TEXT = {
  "this-pc": "ai.indexBy.thisPc",
  ollama: "ai.indexBy.ollama",
  byok: "ai.indexBy.byok",
} as const;

const run = (request: Promise<unknown>) => void request.catch(showAiFailure);
const saveIndexOn = (enabled: boolean) => editAiSettings(({ index }) => ({ index: { ...index, enabled } }));

async function switchIndex(on: boolean): Promise<void> {
  if (!(await saveIndexOn(on))) return;
  if (on) run(mail.ai.indexStart());
  else await mail.ai.indexStop().catch(() => {});
}

/** The index for searching mail by meaning. */
export function IndexSection({ runtime }: { runtime: AiRuntimeView | null }) {
  const t = useT();
  const { index } = useSettings().ai;
  const searchModel = runtime?.models.find(({ kind }) => kind === "embed");
  const status = useIndexStatus(searchModel?.installed);
  const embedder = status?.embedder ?? null;
  // Warn before the switch is turned on: with this provider, indexing sends every message off this computer.
  const sendsMailOut = status?.sendsMailOut ?? false;
  const isMissing = !embedder && searchModel && !searchModel.installed;
  const size = searchModel ? formatBytes(searchModel.sizeBytes) : "…";
  const download = searchModel && runtime?.downloads[searchModel.id];
  const isDownloading = download?.status === "downloading" || download?.status === "verifying";
  return (
    <section className="pb-6">
      <h3 className="flex items-center gap-2 pb-3 text-sm font-semibold">
        <Database aria-hidden className="size-4 text-muted" />
        {t("ai.indexTitle")}
      </h3>
      <div className="rounded-lg border px-4 pb-3 text-sm">
        <SettingSwitch
          anchor={null}
          label={t(sendsMailOut ? "ai.indexToggleByok" : "ai.indexToggle")}
          hint={t(sendsMailOut ? "ai.indexToggleHintByok" : "ai.indexToggleHint")}
          checked={index.enabled}
          onChange={(on) => void switchIndex(on)}
        />
        <p className="flex items-center gap-2 tabular-nums">
          {status?.running && <Spinner />}
          {status ? <IndexProgressText status={status} /> : "…"}
        </p>
        <p className="text-muted">{t(embedder ? EMBEDDER_TEXT[embedder] : "ai.indexBy.none", { size })}</p>
        {isMissing && (
          <Button
            className="mt-2"
            disabled={isDownloading}
            onClick={() => run(mail.ai.modelDownload(searchModel.id))}
          >
            {isDownloading ? <Spinner /> : <Download aria-hidden className="size-4" />}
            {t("ai.indexGetModel", { size })}
          </Button>
        )}
        {isMissing && download && download.status !== "done" && (
          <DownloadProgress name={searchModel.name} download={download} />
        )}
        {status?.error && status.error !== "no-embeddings" && (
          <AiErrorNotice error={aiErrorInfo(status.error, t)} />
        )}
        {index.enabled && <IndexButtons status={status} />}
        {index.enabled && <IndexedAccounts />}
        <p className="pt-3 text-xs text-pretty text-muted">{t("ai.indexHint")}</p>
      </div>
    </section>
  );
}

function IndexButtons({ status }: { status: IndexStatus | null }) {
  const t = useT();
  const canBuild = Boolean(status?.embedder);
  const remove = async () => {
    if (!(await askConfirm(t("ai.indexDeleteConfirm"), t("ai.indexDelete")))) return;
    await mail.ai.indexDelete().catch(showAiFailure);
    await saveIndexOn(false);
  };
  return (
    <div className="flex flex-wrap gap-2 pt-3">
      {status?.running ? (
        <Button size="sm" onClick={() => run(mail.ai.indexStop())}>
          {t("ai.indexStop")}
        </Button>
      ) : (
        <Button size="sm" disabled={!canBuild} onClick={() => run(mail.ai.indexStart())}>
          {t("ai.indexBuild")}
        </Button>
      )}
      <Button size="sm" disabled={!canBuild || status?.running} onClick={() => run(mail.ai.indexRebuild())}>
        {t("ai.indexRebuild")}
      </Button>
      <Button size="sm" disabled={!status?.bytes} onClick={() => void remove()}>
        {t("ai.indexDelete")}
      </Button>
    </div>
  );
}

function IndexedAccounts() {
  const t = useT();
  const accounts = useStore((state) => state.accounts);
  const { index } = useSettings().ai;
  if (accounts.length < 2) return null;
  const include = (id: string, on: boolean) =>
    editAiSettings((ai) => ({ index: { ...ai.index, accounts: { ...ai.index.accounts, [id]: on } } }));
  return (
    <div className="pt-4">
      <h4 className="font-medium">{t("ai.indexAccounts")}</h4>
      {accounts.map(({ id, email }) => (
        <SettingSwitch
          key={id}
          anchor={null}
          label={email}
          checked={index.accounts[id] !== false}
          onChange={(on) => void include(id, on)}
        />
      ))}
    </div>
  );
}
