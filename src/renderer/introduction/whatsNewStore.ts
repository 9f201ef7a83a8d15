import { create } from "zustand";
import type { WhatsNewSeen } from "../../common/records/shell";
import { type News, newsFor } from "./newFeatures";

interface WhatsNewState {
  /** Whether the dialog shows the features added since the last update or all of them; null while it is closed. */
  mode: "update" | "all" | null;
  /** What has been added since the last update. */
  news: News | null;
  checked: boolean;
}

export const useWhatsNew = create<WhatsNewState>(() => ({
  mode: null,
  news: null,
  checked: false,
}));

const save = (seen: WhatsNewSeen) => mail.whatsNew.save(seen).catch(() => {});

/** Runs once per window; after a failure it is retried next time. */
export async function openNewsIfAny(): Promise<void> {
  if (useWhatsNew.getState().checked) return;
  const status = await mail.whatsNew.status().catch(() => null);
  if (!status || useWhatsNew.getState().checked) return;
  useWhatsNew.setState({ checked: true });
  if (status.suppressed) return;
  const { initialSeen, news } = newsFor(status);
  if (initialSeen) await save(initialSeen);
  if (news) useWhatsNew.setState({ mode: "update", news });
}

export const showAllNews = () => useWhatsNew.setState({ mode: "all" });

export function closeNews(): void {
  const { mode, news } = useWhatsNew.getState();
  useWhatsNew.setState({ mode: null });
  if (mode === "update") void save(news!.seen);
}
