import { create } from "zustand";
import type { IntroStatus } from "../../common/records/shell";

interface IntroState {
  open: boolean;
  variant: IntroStatus["variant"];
  /**
   * The tour opened by itself, so closing it is reported to the core. False when the user reopened it from the
   * settings.
   */
  due: boolean;
  /** The core has said whether it is due. */
  checked: boolean;
}

export const useIntro = create<IntroState>(() => ({
  open: false,
  variant: "welcome",
  due: false,
  checked: false,
}));

/** Runs once per window; after a failure it is retried next time. */
export async function openIntroIfDue(): Promise<void> {
  if (useIntro.getState().checked) return;
  const status = await mail.intro.status().catch(() => null);
  if (!status || useIntro.getState().checked) return;
  useIntro.setState({ checked: true });
  if (status.show) useIntro.setState({ open: true, due: true, variant: status.variant });
}

export const showIntroAgain = () => useIntro.setState({ open: true, due: false, variant: "welcome" });

export function closeIntro(): void {
  if (useIntro.getState().due) mail.intro.done().catch(() => {});
  useIntro.setState({ open: false, due: false });
}
