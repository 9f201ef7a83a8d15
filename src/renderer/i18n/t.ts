import type { Catalogue, Locale, ValuesFor } from "../../common/i18n/catalogue";
import { ENGLISH, type MessageKey } from "../../common/i18n/english";
import { translator } from "../../common/i18n/translator";

const thai: Catalogue = {};

export const translate = translator(ENGLISH, thai);

/**
 * Call before switching the page to that language. Texts load on demand, so unused ones don't delay startup.
 */
export async function loadTexts(locale: Locale): Promise<void> {
  if (locale !== "th") return;
  const { THAI } = await import("../../common/i18n/thai");
  Object.assign(thai, THAI);
}

/** The language of the page, which follows the settings. */
export function currentLocale(): Locale {
  return globalThis.document?.documentElement.lang === "th" ? "th" : "en";
}

/** Translates into the current language, for code outside components. Components use `useT`. */
export function t<Key extends MessageKey>(key: Key, ...values: ValuesFor<Key>): string {
  return translate(currentLocale(), key, ...values);
}
