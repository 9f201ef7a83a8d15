import { useState } from "react";
import { showFailure } from "../toasts/showFailure";

/** Whether work is running, and a function that runs some and reports its failure. */
export function useBusy(
  report: (error: unknown) => void = showFailure,
): [busy: boolean, run: (work: () => Promise<unknown>) => Promise<void>] {
  const [busy, setBusy] = useState(false);
  const run = async (work: () => Promise<unknown>) => {
    setBusy(true);
    await work().catch(report);
    setBusy(false);
  };
  return [busy, run];
}
