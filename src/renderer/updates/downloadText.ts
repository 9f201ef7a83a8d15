import type { Translate } from "../i18n/useT";

/** What is here is still built, which takes a few minutes; `progress` is in whole percent. */
export const downloadText = (t: Translate, version: string, progress: number): string =>
  progress < 100
    ? t("updatePrompt.downloading", { version, n: progress })
    : t("updatePrompt.preparing", { version });
