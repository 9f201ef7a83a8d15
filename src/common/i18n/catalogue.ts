import type { MessageKey } from "./english";

export type Locale = "en" | "th";
/** What fills the `{name}` places of a text. */
export type TextValues = Readonly<Record<string, string | number | boolean | null | undefined>>;
/** Texts of one language; what it lacks is taken from the English ones. */
export type Catalogue = { readonly [K in MessageKey]?: string };
/** A translation of one group of English texts. */
export type TextsOf<Group> = { readonly [K in keyof Group]?: string };
