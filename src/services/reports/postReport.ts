import { withoutTrailingSlashes } from "../../common/hosts";
import type { ReportContext } from "../../common/records/reports";
import { readJson } from "../../core/readResponse";

/** Where the user started the report. This program itself never sends "web". */
export const REPORT_CONTEXTS = [
  "settings",
  "send-failed",
  "sent-copy",
  "delete-failed",
  "sync-error",
  "web",
] as const satisfies readonly ReportContext[];

const TEXT_MIN = 3;
const TEXT_MAX = 5000;
const EMAIL_MAX = 254;
const DIAGNOSTICS_MAX = 200_000;
export const SCREENSHOT_BYTES_MAX = 1_400_000;
const RESPONSE_TIMEOUT_MS = 30_000;

const EMAIL = /^[^\s@<>()",;]{1,64}@[^\s@<>()",;]+\.[^\s@<>()",;]{2,}$/;
export const INSTALL_ID = /^[\w-]{16,64}$/;
const REPORT_NUMBER = /^(?:NM|ZM47)-[2-9A-HJ-NP-Z]{6}$/;

/** The report as the service receives it, with its fields in this order. */
export interface Report {
  source: "desktop";
  text: string;
  email: string | null;
  diagnostics: string | null;
  screenshot: { type: "image/png" | "image/jpeg"; data: string } | null;
  context: ReportContext;
  installId: string;
}

/** The first problem with the report, or null. */
export function validateReport(
  report: Report,
): "text" | "email" | "diagnostics" | "screenshot" | "context" | "installId" | null {
  const { screenshot } = report;
  const length = report.text.trim().length;
  const email = report.email?.trim();
  if (length < TEXT_MIN || length > TEXT_MAX) return "text";
  if (email && (email.length > EMAIL_MAX || !EMAIL.test(email))) return "email";
  if (report.diagnostics && report.diagnostics.length > DIAGNOSTICS_MAX) return "diagnostics";
  if (screenshot && Math.floor((screenshot.data.length * 3) / 4) > SCREENSHOT_BYTES_MAX) return "screenshot";
  if (!REPORT_CONTEXTS.includes(report.context)) return "context";
  return INSTALL_ID.test(report.installId) ? null : "installId";
}

/** The report didn't arrive; status 0 means that there was no response. */
export class ReportError extends Error {
  override readonly name = "ReportError";

  constructor(
    readonly status: number,
    readonly code: string,
    message: string,
  ) {
    super(message);
  }

  /** Whether a later attempt may succeed. */
  get retryable(): boolean {
    return this.status === 0 || this.status === 408 || this.status === 429 || this.status >= 500;
  }
}

/** Returns the number that the service assigns to the report. */
export async function postReport(report: Report, serviceUrl: string): Promise<string> {
  const response = await send(`${withoutTrailingSlashes(serviceUrl)}/v1/reports`, report);
  const body = await readJson(response).catch(() => undefined);
  const { number, error, message } = (body ?? {}) as Record<string, unknown>;
  if (!response.ok) {
    const code = typeof error === "string" ? error : "error";
    throw new ReportError(response.status, code, typeof message === "string" ? message : "");
  }
  if (typeof number === "string" && REPORT_NUMBER.test(number)) return number;
  throw new ReportError(502, "bad_response", "unexpected answer");
}

async function send(url: string, report: Report): Promise<Response> {
  try {
    return await fetch(url, {
      method: "POST",
      headers: { "content-type": "application/json", "x-report-prefix": "NM" },
      body: JSON.stringify(report),
      credentials: "omit",
      signal: AbortSignal.timeout(RESPONSE_TIMEOUT_MS),
    });
  } catch {
    throw new ReportError(0, "network", "offline");
  }
}
