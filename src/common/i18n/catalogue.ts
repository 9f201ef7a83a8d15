import type { MessageKey } from "./english";

export type Locale = "en" | "th";
/** The values for a text's `{name}` placeholders. */
export type TextValues = Readonly<Record<string, string | number | boolean | null | undefined>>;
/** The texts of one language; missing ones fall back to English. */
export type Catalogue = { readonly [K in MessageKey]?: string };
/** A translation of one group of English texts. */
export type TextsOf<Group> = { readonly [K in keyof Group]?: string };
