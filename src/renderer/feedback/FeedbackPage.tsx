import { Bug, Lightbulb } from "lucide-react";
import { useEffect } from "react";
import type { PendingReport, ReportQueueStatus } from "../../common/records/reports";
import { useT } from "../i18n/useT";
import { useStore } from "../store/store";
import { Button } from "../ui/Button";
import { RoadmapLink } from "./RoadmapLink";

const NUMBERS_MAX = 3;

export function FeedbackPage() {
  const t = useT();
  const reports = useStore((state) => state.reports);
  const { openReport, refreshReports, setFeatureRequestOpen } = useStore.getState();
  useEffect(() => void refreshReports(), [refreshReports]);
  const numbers = reports?.sent.slice(0, NUMBERS_MAX).map(({ number }) => number) ?? [];
  return (
    <div data-setting="feedback" className="flex flex-col divide-y">
      <section data-setting="reportProblem" className="flex flex-col items-start gap-3 pb-6">
        <p className="text-sm text-pretty">{t("report.settingsBody")}</p>
        <Button variant="primary" icon={Bug} onClick={() => void openReport("settings")}>
          {t("report.title")}
        </Button>
        {reports && reports.pending.length > 0 && <WaitingReports reports={reports.pending} />}
        {numbers.length > 0 && (
          <p className="selectable text-xs text-muted">
            {t("report.sentLine", { numbers: numbers.join(", ") })}
          </p>
        )}
      </section>
      <section className="flex flex-col items-start gap-3 pt-6">
        <p className="text-sm text-pretty">{t("fr.settingsBody")}</p>
        <div className="flex flex-wrap items-center gap-2">
          <Button variant="primary" icon={Lightbulb} onClick={() => setFeatureRequestOpen(true)}>
            {t("fr.request")}
          </Button>
          <RoadmapLink />
        </div>
      </section>
    </div>
  );
}

function WaitingReports({ reports }: { reports: readonly PendingReport[] }) {
  const t = useT();
  const showStatusAfter = (change: Promise<ReportQueueStatus>) =>
    change.then(
      (status) => useStore.setState({ reports: status }),
      () => {},
    );
  return (
    <div className="w-full">
      <h3 className="pb-2 text-sm font-semibold">{t("report.pendingTitle")}</h3>
      <ul className="divide-y rounded-lg border px-4">
        {reports.map(({ id, preview, state }) => (
          <li key={id} className="flex items-center gap-2 py-2.5">
            <div className="min-w-0 flex-1">
              <p className="truncate text-sm">{preview}</p>
              <p className="text-xs text-muted">
                {t(state === "failed" ? "report.failedLine" : waitingLine())}
              </p>
            </div>
            <Button size="sm" onClick={() => void showStatusAfter(mail.reports.retry(id))}>
              {t("report.retry")}
            </Button>
            <Button size="sm" variant="quiet" onClick={() => void showStatusAfter(mail.reports.remove(id))}>
              {t("report.remove")}
            </Button>
          </li>
        ))}
      </ul>
    </div>
  );
}

const waitingLine = () => (navigator.onLine ? "report.unreachableLine" : "report.waitingLine");
