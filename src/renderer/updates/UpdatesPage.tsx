import { failureText } from "../../common/i18n/failureText";
import { importantNote } from "../../common/importantNote";
import type { UpdateStatus } from "../../common/records/updates";
import { type Translate, useLocale, useT } from "../i18n/useT";
import { SettingGroup } from "../settings/SettingRow";
import { SettingToggle } from "../settings/SettingToggle";
import { useSettings } from "../settings/useSettings";
import { AnnounceOnce } from "../ui/AnnounceOnce";
import { Button } from "../ui/Button";
import { classes } from "../ui/classes";
import { downloadProgressText, isDownloaded } from "./downloadProgressText";
import { requestRestart } from "./restart";
import { toWholePercent } from "./updateNoticeFor";
import { checkForUpdate, downloadUpdate, useUpdates } from "./updateStatus";

export function UpdatesPage() {
  const t = useT();
  const { autoCheck, autoDownload } = useSettings().updates;
  return (
    <div data-setting="updates">
      <SettingGroup hint={t("security.updates.hint")}>
        <SettingToggle anchor="updatesAutoCheck" setting="updates.autoCheck" />
        <SettingToggle
          anchor="updatesAutoDownload"
          setting="updates.autoDownload"
          checked={autoCheck && autoDownload}
          disabled={!autoCheck}
        />
        <SettingToggle anchor="updatesEarly" setting="updates.earlyUpdates" />
      </SettingGroup>
      <UpdatePanel />
    </div>
  );
}

/** The updater's status and the actions available for it. */
function UpdatePanel() {
  const t = useT();
  const locale = useLocale();
  const status = useUpdates((updates) => updates.status);
  if (!status) return null;
  const { state, auto } = status;
  const isOffered = state === "available" || state === "downloaded";
  const note = isOffered && importantNote(status.important, locale);
  const text = statusText(status, t);
  const isMuted = state === "downloading" || (state === "error" && auto);
  return (
    <div className="flex flex-wrap items-center gap-x-3 gap-y-2 text-sm">
      <p role="status" className={classes("selectable min-w-0 wrap-anywhere", isMuted && "text-muted")}>
        {state === "downloading" ? <AnnounceOnce>{text}</AnnounceOnce> : text}
      </p>
      {note && <p className="order-last w-full">{note}</p>}
      {status.feedUrl && (
        <p className="selectable order-last w-full text-xs wrap-anywhere text-muted">{status.feedUrl}</p>
      )}
      {/* Both buttons stay mounted while disabled, so that the pressed one gets the focus back afterwards.
       */}
      <div className="flex gap-2">
        <Button
          size="sm"
          hidden={state === "downloading"}
          disabled={state === "downloading" || state === "checking"}
          onClick={() => void checkForUpdate()}
        >
          {t("security.updates.check")}
        </Button>
        <Button
          size="sm"
          variant="primary"
          hidden={!isOffered}
          disabled={!isOffered}
          onClick={() => void (state === "downloaded" ? requestRestart() : downloadUpdate())}
        >
          {t(state === "downloaded" ? "security.updates.restartNow" : "security.updates.download")}
        </Button>
      </div>
    </div>
  );
}

function statusText(status: UpdateStatus, t: Translate): string {
  const { state, auto, important, progress } = status;
  const offered = { version: status.version ?? "" };
  const current = { version: status.currentVersion };
  const error = failureText(t, status.error) ?? status.error ?? "";
  switch (state) {
    case "checking":
      return t("security.updates.checking");
    case "available":
      return t("security.updates.available", offered);
    case "not-available":
      return t("security.updates.upToDate", current);
    case "downloading":
      return downloadProgressText(t, offered.version, toWholePercent(progress));
    case "downloaded":
      return t(important ? "security.updates.importantReady" : "security.updates.ready", offered);
    case "error":
      if (isDownloaded(status)) return `${t("updatePrompt.notPrepared", offered)}: ${error}`;
      return auto ? t("security.updates.retryLater") : t("security.updates.error", { error });
    case "disabled":
      return t("security.updates.disabled");
    default:
      return t("security.updates.idle", current);
  }
}
