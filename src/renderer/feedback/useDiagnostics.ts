import { useEffect, useState } from "react";
import type { ReportContext } from "../../common/records/reports";

/** The diagnostics that can be attached to a report: collected on first use, and sent exactly as shown. */
export function useDiagnostics(context: ReportContext) {
  const [included, setIncluded] = useState(false);
  const [shown, setShown] = useState(false);
  const [preview, setPreview] = useState<{ token: string; text: string } | null>(null);
  const [failed, setFailed] = useState(false);
  const [wasRequested, setWasRequested] = useState(false);
  if ((included || shown) && !wasRequested) setWasRequested(true);

  useEffect(() => {
    if (!wasRequested) return;
    let isOpen = true;
    mail.reports.preview(context).then(
      (made) => {
        if (isOpen) setPreview(made);
        else void mail.reports.discard([made.token]);
      },
      () => isOpen && setFailed(true),
    );
    return () => {
      isOpen = false;
    };
  }, [wasRequested, context]);

  return {
    included,
    setIncluded,
    shown,
    setShown,
    failed,
    text: preview?.text ?? null,
    token: included ? (preview?.token ?? null) : null,
    isReady: !included || preview !== null,
  };
}
