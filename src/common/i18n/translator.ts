import type { Catalogue, Locale, TextValues } from "./catalogue";
import type { MessageKey } from "./english";

const PLACEHOLDER = /\{([A-Za-z0-9_]+)\}/g;

/** Looks up texts in both languages. Thai falls back to English, and an unknown key is shown as it is. */
export function translator(english: Catalogue, thai: Catalogue) {
  return (locale: Locale, key: MessageKey, values?: TextValues): string => {
    const text = (locale === "th" ? thai[key] : undefined) ?? english[key] ?? key;
    return values ? text.replace(PLACEHOLDER, (place, name: string) => String(values[name] ?? place)) : text;
  };
}

/** The language tag for formatting numbers and dates. */
export function intlTag(locale: string): "th-TH" | "en-US" {
  return locale === "th" ? "th-TH" : "en-US";
}
