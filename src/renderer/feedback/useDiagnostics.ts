import { useEffect, useState } from "react";
import type { ReportContext } from "../../common/records/reports";

/** The diagnostics that can be attached to a report: collected on first use, and sent exactly as shown. */
export function useDiagnostics(context: ReportContext) {
  const [included, setIncluded] = useState(false);
  const [shown, setShown] = useState(false);
  const [preview, setPreview] = useState<{ token: string; text: string } | null>(null);
  const [failed, setFailed] = useState(false);
  const [wanted, setWanted] = useState(false);
  if ((included || shown) && !wanted) setWanted(true);

  useEffect(() => {
    if (!wanted) return;
    let open = true;
    mail.reports.preview(context).then(
      (made) => {
        if (open) setPreview(made);
        else void mail.reports.discard([made.token]);
      },
      () => open && setFailed(true),
    );
    return () => {
      open = false;
    };
  }, [wanted, context]);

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
