import { Download, RefreshCw, X } from "lucide-react";
import { useState } from "react";
import { useT } from "../i18n/useT";
import { useStore } from "../store/store";
import { AnnounceOnce } from "../ui/AnnounceOnce";
import { Button } from "../ui/Button";
import { IconButton } from "../ui/IconButton";
import { ProgressBar } from "../ui/ProgressBar";
import { isDownloaded } from "./downloadProgressText";
import { requestRestart } from "./restart";
import { readDismissedNotice, updateNoticeFor, writeDismissedNotice } from "./updateNoticeFor";
import { downloadUpdate, useUpdates } from "./updateStatus";

/** Shows the update status unless the prompt or the settings already do. */
export function UpdateNotice() {
  const t = useT();
  const { status, offeredVersion, isPromptOpen } = useUpdates();
  const isInSettings = useStore(
    ({ route, settingsSection }) => route === "settings" && settingsSection === "updates",
  );
  const [dismissedNotice, setDismissedNotice] = useState(readDismissedNotice);
  const openSettings = useStore((state) => state.openSettings);
  const notice = updateNoticeFor(status, dismissedNotice, offeredVersion);
  if (!notice || isPromptOpen || isInSettings) return null;

  const { kind, version } = notice;
  if (kind === "downloaded") {
    return (
      <Button
        variant="primary"
        icon={RefreshCw}
        className="mb-2 rounded-full"
        data-tip={t("updateNotice.readyHint", { version })}
        onClick={() => void requestRestart()}
      >
        {t("updateNotice.restart")}
      </Button>
    );
  }

  const dismiss = () => {
    const record = { ...dismissedNotice, available: version };
    setDismissedNotice(record);
    writeDismissedNotice(record);
  };
  const text = {
    available: () => t("updateNotice.available", { version }),
    downloading: () =>
      "progress" in notice && notice.progress < 100
        ? t("updateNotice.downloading", { n: notice.progress })
        : t("updatePrompt.preparing", { version }),
    failed: () =>
      isDownloaded(status) ? t("updatePrompt.notPrepared", { version }) : t("updateNotice.failed"),
  }[kind]();

  return (
    <div
      role="status"
      className="mb-2 flex flex-col gap-2 rounded-lg border bg-raised p-2.5 text-xs shadow-raised"
    >
      <div className="flex items-start gap-2">
        <Download aria-hidden className="mt-px size-4 shrink-0 text-accent" />
        <span className="min-w-0 flex-1 font-medium">
          {kind === "downloading" ? <AnnounceOnce>{text}</AnnounceOnce> : text}
        </span>
        {kind !== "downloading" && (
          <IconButton
            icon={X}
            size="sm"
            label={t("updateNotice.dismiss")}
            onClick={dismiss}
            className="-mt-1 -mr-1"
          />
        )}
      </div>
      {"progress" in notice && <ProgressBar value={notice.progress} label={text} />}
      <div className="flex flex-wrap items-center gap-2">
        {kind !== "downloading" && (
          <Button variant="primary" size="sm" onClick={() => void downloadUpdate()}>
            {t(kind === "failed" ? "updateNotice.retry" : "updateNotice.download")}
          </Button>
        )}
        <Button
          variant="quiet"
          size="sm"
          className="first:-ml-2.5"
          onClick={() => openSettings("updates", "updates")}
        >
          {t("updateNotice.details")}
        </Button>
      </div>
    </div>
  );
}
