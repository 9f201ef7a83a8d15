import type { UpdateStatus } from "../../common/records/updates";

interface DismissedNotice {
  /** The version whose notice was dismissed. */
  available?: string;
}

export type UpdateNoticeState =
  | { kind: "available" | "downloaded" | "failed"; version: string }
  | { kind: "downloading"; version: string; progress: number };

type Status = Pick<UpdateStatus, "state" | "version" | "progress" | "auto">;

export function updateNoticeFor(
  status: Status | null,
  dismissedNotice: DismissedNotice,
  offeredVersion: string | null,
): UpdateNoticeState | null {
  if (!status) return null;
  const version = status.version ?? offeredVersion ?? "";
  switch (status.state) {
    case "available":
      return dismissedNotice.available === version ? null : { kind: "available", version };
    case "downloading":
      // A download that started automatically is only shown once it has finished.
      if (status.auto) return null;
      return {
        kind: "downloading",
        version,
        progress: toWholePercent(status.progress),
      };
    case "downloaded":
      return { kind: "downloaded", version };
    case "error":
      if (status.auto || !offeredVersion || dismissedNotice.available === offeredVersion) return null;
      return { kind: "failed", version: offeredVersion };
    default:
      return null;
  }
}

/** In whole percent. */
export const toWholePercent = (progress: number | null) =>
  Math.round(Math.min(100, Math.max(0, progress ?? 0)));

const KEY = "nuvelo.updateNotice.dismissed";
const LEGACY_KEY = "zm47.updateNotice.dismissed";

export function readDismissedNotice(): DismissedNotice {
  try {
    const stored = localStorage.getItem(KEY) ?? localStorage.getItem(LEGACY_KEY);
    const record: unknown = JSON.parse(stored ?? "{}");
    return typeof record === "object" && record !== null ? record : {};
  } catch {
    return {};
  }
}

export function writeDismissedNotice(record: DismissedNotice): void {
  try {
    localStorage.setItem(KEY, JSON.stringify(record));
  } catch {
    // The notice then stays hidden only until the page reloads.
  }
}
