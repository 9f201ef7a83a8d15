import type { Locale, TextValues } from "../../common/i18n/catalogue";
import { ENGLISH, type MessageKey } from "../../common/i18n/english";
import { THAI } from "../../common/i18n/thai";
import { translator } from "../../common/i18n/translate";
import { branded } from "./brand";

export const translate = translator(branded(ENGLISH), branded(THAI));

/** The language of the page, which follows the settings. */
export function currentLocale(): Locale {
  return globalThis.document?.documentElement.lang === "th" ? "th" : "en";
}

/** A text in the language of this moment, for code outside components. Components use `useT`. */
export function t(key: MessageKey, values?: TextValues): string {
  return translate(currentLocale(), key, values);
}
