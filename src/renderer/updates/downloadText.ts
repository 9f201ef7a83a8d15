import type { UpdateStatus } from "../../common/records/updates";
import type { Translate } from "../i18n/useT";

/** A downloaded update still has to be built, which takes a few minutes. `progress` is in whole percent. */
export const downloadText = (t: Translate, version: string, progress: number): string =>
  progress < 100
    ? t("updatePrompt.downloading", { version, n: progress })
    : t("updatePrompt.preparing", { version });

/** Whether the download completed, so that a later failure came from the preparation. */
export const hasArrived = (status: UpdateStatus | null): boolean => status?.progress === 100;
