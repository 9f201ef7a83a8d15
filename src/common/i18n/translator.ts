import type { Catalogue, Locale, TextValues, ValuesFor } from "./catalogue";
import type { MessageKey } from "./english";

const PLACEHOLDER = /\{([A-Za-z0-9_]+)\}/g;

/** Looks up texts in both languages. Thai falls back to English, and an unknown key is shown as it is. */
export function translator(english: Catalogue, thai: Catalogue) {
  return <Key extends MessageKey>(locale: Locale, key: Key, ...given: ValuesFor<Key>): string => {
    const [values]: [values?: TextValues] = given;
    const text = (locale === "th" ? thai[key] : undefined) ?? english[key] ?? key;
    return values ? text.replace(PLACEHOLDER, (place, name: string) => String(values[name] ?? place)) : text;
  };
}

/** The language tag for formatting numbers and dates. */
export function intlTag(locale: string): "th-TH" | "en-US" {
  return locale === "th" ? "th-TH" : "en-US";
}
