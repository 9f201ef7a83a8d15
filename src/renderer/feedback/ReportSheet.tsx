import { type ReactNode, useState } from "react";
import type { ReportContext, ReportResult, WindowScreenshot } from "../../common/records/reports";
import { useT } from "../i18n/useT";
import { useStore } from "../store/store";
import { Button } from "../ui/Button";
import { Dialog } from "../ui/Dialog";
import { Form } from "../ui/Form";
import { SwitchRow } from "../ui/Switch";
import { TextArea, TextField } from "../ui/TextField";
import { useDiagnostics } from "./useDiagnostics";

const TEXT_MIN = 3;
const TEXT_MAX = 5000;

/** Reports a problem to the maker, with whichever extras the user switches on. */
export function ReportSheet() {
  const report = useStore((state) => state.reportFor);
  return report && <Report {...report} />;
}

interface ReportProps {
  context: ReportContext;
  shot: WindowScreenshot | null;
}

/** Mounted only while the sheet is open, so a late response can't affect the next report. */
function Report(report: ReportProps) {
  const [result, setResult] = useState<ReportResult | null>(null);
  if (!result || result.state === "error")
    return <ReportForm {...report} result={result} onResult={setResult} />;
  // The data held for this report was sent with it, so there is nothing to discard.
  return <Thanks result={result} onClose={() => useStore.setState({ reportFor: null })} />;
}

interface ReportFormProps extends ReportProps {
  result: ReportResult | null;
  onResult: (result: ReportResult | null) => void;
}

function ReportForm({ context, shot, result, onResult }: ReportFormProps) {
  const t = useT();
  const accounts = useStore((state) => state.accounts);
  const { closeReport, refreshReports } = useStore.getState();
  const [text, setText] = useState("");
  const [email, setEmail] = useState("");
  const [withPicture, setWithPicture] = useState(false);
  const [busy, setBusy] = useState(false);
  const diagnostics = useDiagnostics(context);
  const length = text.trim().length;
  const canSend = !busy && length >= TEXT_MIN && length <= TEXT_MAX && diagnostics.isReady;

  const send = async () => {
    if (!canSend) return;
    setBusy(true);
    onResult(null);
    const input = {
      text: text.trim(),
      email: email.trim() || null,
      context,
      diagnosticsToken: diagnostics.token,
      screenshotToken: withPicture && shot ? shot.token : null,
    };
    onResult(await mail.reports.submit(input).catch(() => ({ state: "error", code: "busy" }) as const));
    setBusy(false);
    void refreshReports();
  };

  return (
    <Dialog
      title={t("report.title")}
      onClose={closeReport}
      footer={
        <>
          {result?.state === "error" && (
            <p role="alert" className="w-full text-sm text-danger">
              {t(`report.err.${result.code}`)}
            </p>
          )}
          <Button onClick={closeReport}>{t("common.cancel")}</Button>
          <Button variant="primary" type="submit" form="report" disabled={!canSend}>
            {t(busy ? "report.sending" : "report.send")}
          </Button>
        </>
      }
    >
      <Form id="report" noValidate onSubmit={send} className="flex flex-col gap-3.5">
        <p className="text-muted">{t("report.sub")}</p>
        <TextArea
          data-autofocus
          rows={5}
          maxLength={TEXT_MAX}
          label={t("report.what")}
          placeholder={t("report.whatPlaceholder")}
          value={text}
          onChange={(event) => setText(event.target.value)}
        />
        <TextField
          type="email"
          list="report-addresses"
          label={t("report.email")}
          placeholder={t("report.emailPlaceholder")}
          value={email}
          onChange={(event) => setEmail(event.target.value)}
        />
        <datalist id="report-addresses">
          {accounts.map((account) => (
            <option key={account.id} value={account.email} />
          ))}
        </datalist>
        <div className="divide-y overflow-hidden rounded-lg border">
          <OptionalExtra
            label={t("report.diag")}
            hint={t("report.diagHint")}
            on={diagnostics.included}
            onChange={diagnostics.setIncluded}
          >
            <Button
              variant="quiet"
              size="sm"
              className="mx-0.5 mb-1.5"
              aria-expanded={diagnostics.shown}
              onClick={() => diagnostics.setShown(!diagnostics.shown)}
            >
              {t(diagnostics.shown ? "report.diagHide" : "report.diagShow")}
            </Button>
            {diagnostics.shown && <DiagnosticsText {...diagnostics} />}
          </OptionalExtra>
          {shot && (
            <OptionalExtra
              label={t("report.shot")}
              hint={t("report.shotHint")}
              on={withPicture}
              onChange={setWithPicture}
            >
              {withPicture && (
                <img src={shot.dataUrl} alt={t("report.shotAlt")} className="w-full border-t" />
              )}
            </OptionalExtra>
          )}
        </div>
        {/* A screenshot would show the very data that the privacy note promises to leave out. */}
        <p className="text-xs text-pretty text-muted">
          {t(withPicture ? "report.withPicture" : "report.privacy")}
        </p>
      </Form>
    </Dialog>
  );
}

interface OptionalExtraProps {
  label: string;
  hint: string;
  on: boolean;
  onChange: (on: boolean) => void;
  children: ReactNode;
}

function OptionalExtra({ label, hint, on, onChange, children }: OptionalExtraProps) {
  return (
    <div>
      <SwitchRow checked={on} onChange={onChange}>
        <span className="block font-medium">{label}</span>
        <span className="block text-xs text-muted">{hint}</span>
      </SwitchRow>
      {children}
    </div>
  );
}

function DiagnosticsText({ text, failed }: { text: string | null; failed: boolean }) {
  const t = useT();
  if (failed) return <p className="px-3 pb-3 text-xs text-danger">{t("report.diagFailed")}</p>;
  return (
    <pre className="selectable max-h-56 overflow-y-auto whitespace-pre-wrap border-t bg-sunken px-3 py-2 font-mono text-xs">
      {text ?? t("common.loading")}
    </pre>
  );
}

function Thanks({ result, onClose }: { result: ReportResult; onClose: () => void }) {
  const t = useT();
  return (
    <Dialog
      title={t("report.thanks")}
      onClose={onClose}
      footer={
        <Button variant="primary" data-autofocus onClick={onClose}>
          {t("report.done")}
        </Button>
      }
    >
      <p role="status" className="selectable">
        {result.state === "sent"
          ? t("report.numberIs", { number: result.number })
          : t(navigator.onLine ? "report.queuedUnreachable" : "report.queued")}
      </p>
    </Dialog>
  );
}
