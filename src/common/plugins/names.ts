import type { Locale } from "../i18n/catalogue";
import type { LocalizedTexts } from "../records/plugins";

/** The plug-in's name in the user's language, if it has a translation. */
export const nameOfPlugin = (
  { name, localized }: { name: string; localized?: LocalizedTexts },
  locale: Locale,
): string => (locale === "th" && localized?.th?.name) || name;
