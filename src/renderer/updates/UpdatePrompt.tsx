import { Download, ExternalLink, RefreshCw } from "lucide-react";
import { useEffect } from "react";
import { failureText } from "../../common/i18n/failureText";
import { importantNote } from "../../common/importantNote";
import { useLocale, useT } from "../i18n/useT";
import { Button } from "../ui/Button";
import { classes } from "../ui/classes";
import { Dialog } from "../ui/Dialog";
import { openRoadmap } from "../ui/openProductSite";
import { ProgressBar } from "../ui/ProgressBar";
import { downloadProgressText, isDownloaded } from "./downloadProgressText";
import { requestRestart } from "./restart";
import type { UpdatePromptState } from "./updatePromptFor";
import { downloadUpdate, postponeUpdate, useUpdates } from "./updateStatus";

/** Offers a new version, shows its download progress, and restarts into it. */
export function UpdatePrompt({ prompt }: { prompt: UpdatePromptState }) {
  const t = useT();
  const note = importantNote(prompt.important ?? null, useLocale());
  const status = useUpdates((updates) => updates.status);
  const { kind, version, important, progress = 0 } = prompt;
  const postpone = () => postponeUpdate(version);
  useEffect(() => {
    useUpdates.setState({ isPromptOpen: true });
    return () => useUpdates.setState({ isPromptOpen: false });
  }, []);

  const title = {
    available: () => t("updatePrompt.title", { version }),
    downloading: () => downloadProgressText(t, version, progress),
    downloaded: () => (important ? t("updatePrompt.importantReady") : t("updatePrompt.ready", { version })),
    failed: () =>
      isDownloaded(status) ? t("updatePrompt.notPrepared", { version }) : t("updatePrompt.failed"),
  }[kind]();
  const body = {
    available: () => t("updatePrompt.body", { current: status?.currentVersion ?? "" }),
    downloading: () => t("updatePrompt.downloadingBody"),
    downloaded: () => t("updatePrompt.readyBody"),
    failed: () =>
      failureText(t, status?.error) ??
      t(isDownloaded(status) ? "updatePrompt.notPreparedBody" : "updatePrompt.failedBody"),
  }[kind]();
  const Icon = kind === "downloaded" ? RefreshCw : Download;

  return (
    <Dialog
      // Each new step gives the focus to its main button.
      refocusKey={kind}
      layer="dialog"
      width="max-w-lg"
      onClose={postpone}
      title={
        <>
          <span
            className={classes(
              "flex items-center gap-1.5 pb-1 text-xs font-medium",
              important ? "text-caution" : "text-accent",
            )}
          >
            <Icon aria-hidden className="size-4" />
            {t(important ? "updatePrompt.importantLabel" : "updatePrompt.label")}
          </span>
          {title}
        </>
      }
      footer={
        <>
          <Button variant="quiet" className="mr-auto -ml-3.5" onClick={openRoadmap}>
            {t("updatePrompt.whatsNew")}
            <ExternalLink aria-hidden className="size-3.5" />
          </Button>
          {kind !== "downloading" && <Button onClick={postpone}>{t("updatePrompt.later")}</Button>}
          <MainButton prompt={prompt} onClose={postpone} />
        </>
      }
    >
      <div data-kind={kind} data-version={version} className="flex flex-col gap-3">
        <p className={note ? "text-ink" : "text-muted"}>{note ?? body}</p>
        {note && kind === "downloaded" && (
          <p className="text-muted">{t("updatePrompt.importantBody", { version })}</p>
        )}
        {kind === "downloading" && <ProgressBar value={progress} label={title} />}
      </div>
    </Dialog>
  );
}

function MainButton({ prompt, onClose }: { prompt: UpdatePromptState; onClose: () => void }) {
  const t = useT();
  const { kind, version } = prompt;
  const download = () => {
    useUpdates.setState({ requestedVersion: version });
    void downloadUpdate();
  };
  const { text, act } = {
    available: { text: t("updatePrompt.download"), act: download },
    downloading: { text: t("updatePrompt.close"), act: onClose },
    downloaded: { text: t("updatePrompt.restartNow"), act: () => void requestRestart() },
    failed: { text: t("updatePrompt.retry"), act: download },
  }[kind];
  return (
    <Button variant="primary" data-autofocus onClick={act}>
      {text}
    </Button>
  );
}
