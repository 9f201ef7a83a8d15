import type { UpdateStatus } from "../../common/records/updates";
import { toWholePercent } from "./updateNoticeFor";

export interface UpdatePromptState {
  kind: "available" | "downloading" | "downloaded" | "failed";
  version: string;
  /** Set if the update is important, with the note that explains it. */
  important?: UpdateStatus["important"];
  progress?: number;
}

/**
 * The prompt's content. `requestedVersion` is the version that the user has asked for in this window;
 * `prompt.requested` is the one that a notification or a reminder from the core has brought up.
 */
export function updatePromptFor(
  status: UpdateStatus | null,
  requestedVersion: string | null,
): UpdatePromptState | null {
  if (!status?.prompt.enabled) return null;
  // `auto` marks a download that started automatically. It is only shown once it has finished.
  const { state, auto, important, prompt } = status;
  const version = status.version ?? requestedVersion ?? prompt.requested;
  if (!version) return null;
  const isRequested = requestedVersion === version || prompt.requested === version;
  switch (state) {
    case "available":
    case "downloaded":
      if (!isRequested && prompt.dismissed === version) return null;
      return { kind: state, version, ...(important && { important }) };
    case "downloading":
      if (!isRequested || auto) return null;
      return { kind: state, version, progress: toWholePercent(status.progress) };
    case "error":
      return requestedVersion === version && !auto ? { kind: "failed", version } : null;
    default:
      return null;
  }
}
