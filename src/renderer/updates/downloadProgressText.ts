import type { UpdateStatus } from "../../common/records/updates";
import type { Translate } from "../i18n/useT";

/**
 * Says how far the update has progressed. `progress` is in whole percent; at 100 the update is being built, which
 * can take minutes.
 */
export const downloadProgressText = (t: Translate, version: string, progress: number): string =>
  progress < 100
    ? t("updatePrompt.downloading", { version, n: progress })
    : t("updatePrompt.preparing", { version });

/** Whether the download completed, so that a later failure came from the preparation. */
export const isDownloaded = (status: UpdateStatus | null): boolean => status?.progress === 100;
