import type {
  ReportInput,
  ReportQueueStatus,
  ReportResult,
  WindowScreenshot,
} from "../../common/records/reports";

export interface ReportsRequests {
  /** The diagnostics that a report can include. `context` says where the report was opened. */
  preview(context: string): { token: string; text: string };
  capture(): WindowScreenshot | null;
  /** Drops diagnostics and screenshots that the core holds for a report, by their tokens. */
  discard(tokens: string[]): void;
  submit(input: ReportInput): ReportResult;
  status(): ReportQueueStatus;
  retry(id: string): ReportQueueStatus;
  remove(id: string): ReportQueueStatus;
}

export interface ReportsEvents {
  "reports:changed": ReportQueueStatus;
  "reports:sent": { number: string };
}
