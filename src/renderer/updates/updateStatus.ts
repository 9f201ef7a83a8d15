import { create } from "zustand";
import type { UpdateStatus } from "../../common/records/updates";

interface UpdateStoreState {
  status: UpdateStatus | null;
  /** The newest version that was offered, whatever became of it. */
  offeredVersion: string | null;
  /** The version that the user asked for in this window. The prompt also shows its download and its failure. */
  requestedVersion: string | null;
  /** Whether the prompt is on screen. */
  isPromptOpen: boolean;
}

/** The updater's status, shared by everything that displays it. */
export const useUpdates = create<UpdateStoreState>(() => ({
  status: null,
  offeredVersion: null,
  requestedVersion: null,
  isPromptOpen: false,
}));

const setStatus = (status: UpdateStatus) =>
  useUpdates.setState(({ offeredVersion }) => ({
    status,
    offeredVersion: (status.state === "available" && status.version) || offeredVersion,
  }));

/**
 * Follows the updater's status, re-reading it after the app is unlocked. Returns a function that stops this.
 */
export function subscribeToUpdates(): () => void {
  const read = () => void mail.security.updateStatus().then(setStatus, () => {});
  read();
  const stops = [
    mail.on("update:status", setStatus),
    mail.on("lock:changed", ({ locked }) => {
      if (!locked) read();
    }),
  ];
  return () => stops.forEach((stop) => void stop());
}

export const checkForUpdate = () => mail.security.updateCheck().then(setStatus, () => {});

/** After a failed download, first checks that an update is still available. */
export async function downloadUpdate(): Promise<void> {
  if (useUpdates.getState().status?.state === "error") await checkForUpdate();
  if (useUpdates.getState().status?.state === "available") {
    await mail.security.updateDownload().then(setStatus, () => {});
  }
}

/** Hides the prompt immediately, before the core has recorded the choice. */
export function postponeUpdate(version: string): void {
  useUpdates.setState(({ status }) => ({
    requestedVersion: null,
    status: status && { ...status, prompt: { ...status.prompt, dismissed: version, requested: null } },
  }));
  mail.security.updateLater(version).then(setStatus, () => {});
}
