import type { Catalogue, Locale, ValuesFor } from "../../common/i18n/catalogue";
import { ENGLISH, type MessageKey } from "../../common/i18n/english";
import { translator } from "../../common/i18n/translator";
import { branded } from "./brand";

const thai: Catalogue = {};

// `branded` replaces former names of the product and its maker in the texts.
export const translate = translator(branded(ENGLISH), thai);

/**
 * Call before switching the page to that language. Texts load on demand, so unused ones don't delay startup.
 */
export async function loadTexts(locale: Locale): Promise<void> {
  if (locale !== "th") return;
  const { THAI } = await import("../../common/i18n/thai");
  Object.assign(thai, branded(THAI));
}

/** The language of the page, which follows the settings. */
export function currentLocale(): Locale {
  return globalThis.document?.documentElement.lang === "th" ? "th" : "en";
}

/** Translates into the current language, for code outside components. Components use `useT`. */
export function t<Key extends MessageKey>(key: Key, ...values: ValuesFor<Key>): string {
  return translate(currentLocale(), key, ...values);
}
