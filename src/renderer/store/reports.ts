import type { ReportContext } from "../../common/records/reports";
import type { GetStore, SetStore } from "./store";

/** Problem reports and feature requests for the maker. */
export interface ReportActions {
  /** Opens the sheet for reporting a problem, with a picture of the window as it was. */
  openReport(context?: ReportContext): Promise<void>;
  closeReport(): void;
  refreshReports(): Promise<void>;
  setFeatureRequestOpen(open: boolean): void;
}

export function reportActions(set: SetStore, get: GetStore): ReportActions {
  return {
    async openReport(context = "settings") {
      if (get().reportFor) return;
      const shot = await mail.reports.capture().catch(() => null);
      set({ reportFor: { context, shot }, toast: null, toastAction: null, menu: null });
    },

    closeReport() {
      const shot = get().reportFor?.shot;
      if (shot) mail.reports.discard([shot.token]).catch(() => {});
      set({ reportFor: null });
    },

    async refreshReports() {
      const reports = await mail.reports.status().catch(() => null);
      if (reports) set({ reports });
    },

    setFeatureRequestOpen: (open) => set({ featureRequestOpen: open }),
  };
}
