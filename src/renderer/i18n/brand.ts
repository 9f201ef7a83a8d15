import type { Catalogue } from "../../common/i18n/catalogue";

const BRAND = {
  product: "Nuvelo Mail",
  vendor: "Kestro Vandu",
  vendorUrl: "https://kestrovandu.example",
  cloud: "Kestro Vandu Cloud",
} as const;

/** The former names, longest first so that no replacement leaves half a name behind. */
const FORMER_NAMES: [RegExp, string][] = [
  [/\bRU47 Dure\b/g, BRAND.product],
  [/\bZolmarix47\b/g, BRAND.vendor],
  [/\bZM47 account\b/g, `${BRAND.vendor} ID`],
  [/\bZM47\b/g, BRAND.vendor],
];

/** The text with the product's and the maker's former names replaced. */
export function brandText(text: string): string {
  return FORMER_NAMES.reduce((result, [former, name]) => result.replace(former, name), text);
}

export function branded(catalogue: Catalogue): Catalogue {
  return Object.fromEntries(
    Object.entries(catalogue).map(([key, text]) => [key, typeof text === "string" ? brandText(text) : text]),
  );
}
