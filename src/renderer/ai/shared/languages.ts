import { currentLocale } from "../../i18n/t";

/** The languages that are offered, by the English names under which models know them. */
const CODES = {
  English: "en",
  Thai: "th",
  Japanese: "ja",
  Chinese: "zh",
  German: "de",
  French: "fr",
  Spanish: "es",
};

export const LANGUAGES = Object.keys(CODES);

/** A language's name in the page's language. A name that the user typed is returned unchanged. */
export function languageLabel(name: string): string {
  const code = CODES[name as keyof typeof CODES];
  return code ? (new Intl.DisplayNames(currentLocale(), { type: "language" }).of(code) ?? name) : name;
}
