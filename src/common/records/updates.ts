export interface UpdateStatus {
  state:
    | "idle"
    | "checking"
    | "available"
    | "not-available"
    | "downloading"
    | "downloaded"
    | "error"
    | "disabled";
  version: string | null;
  /** Whole percent. */
  progress: number | null;
  error: string | null;
  feedUrl: string | null;
  checkedAt: string | null;
  currentVersion: string;
  /** The download started automatically, so no prompt or failure dialog is shown for it. */
  auto: boolean;
  /** `dismissed` is the version that the user put off, `requested` the one whose prompt a notification opens. */
  prompt: { enabled: boolean; dismissed: string | null; requested: string | null };
  channel: "stable" | "beta";
  important: { note: string | null; noteTh: string | null } | null;
}

export interface UpdateInstallResult {
  started: boolean;
  pendingSends: number;
}
