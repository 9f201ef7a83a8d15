import type { UpdateStatus } from "../../common/records/updates";
import type { Translate } from "../i18n/useT";

/** What is here is still built, which takes a few minutes; `progress` is in whole percent. */
export const downloadText = (t: Translate, version: string, progress: number): string =>
  progress < 100
    ? t("updatePrompt.downloading", { version, n: progress })
    : t("updatePrompt.preparing", { version });

/** Whether what failed afterwards was the preparation, and not the download. */
export const hasArrived = (status: UpdateStatus | null): boolean => status?.progress === 100;
