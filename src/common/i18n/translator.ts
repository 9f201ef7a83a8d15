import type { Catalogue, Locale, TextValues } from "./catalogue";
import type { MessageKey } from "./english";

const PLACEHOLDER = /\{([A-Za-z0-9_]+)\}/g;

/** A lookup over the two languages: a text that Thai lacks is English, an unknown key shows itself. */
export function translator(english: Catalogue, thai: Catalogue) {
  return (locale: Locale, key: MessageKey, values?: TextValues): string => {
    const text = (locale === "th" ? thai[key] : undefined) ?? english[key] ?? key;
    return values ? text.replace(PLACEHOLDER, (place, name: string) => String(values[name] ?? place)) : text;
  };
}

/** The language tag that numbers and dates are written by. */
export function intlTag(locale: string): "th-TH" | "en-US" {
  return locale === "th" ? "th-TH" : "en-US";
}
