import { BRAND, MAKER } from "../../common/brand";
import type { Catalogue } from "../../common/i18n/catalogue";

/** The former names, longest first so that no replacement leaves half a name behind. */
const LEGACY_NAMES: [RegExp, string][] = [
  [/\bRU47 Dure\b/g, BRAND],
  [/\bZolmarix47\b/g, MAKER],
  [/\bZM47 account\b/g, `${MAKER} ID`],
  [/\bZM47\b/g, MAKER],
];

/** The text with the product's and the maker's former names replaced. */
export function brandText(text: string): string {
  return LEGACY_NAMES.reduce((result, [former, name]) => result.replace(former, name), text);
}

export function branded(catalogue: Catalogue): Catalogue {
  return Object.fromEntries(
    Object.entries(catalogue).map(([key, text]) => [key, typeof text === "string" ? brandText(text) : text]),
  );
}
