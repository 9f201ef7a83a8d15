import type { ENGLISH, MessageKey } from "./english";

export type Locale = "en" | "th";
type TextValue = string | number | boolean | null | undefined;
/** Values for `{name}` placeholders. */
export type TextValues = Readonly<Record<string, TextValue>>;

type PlaceholderOf<Text> = Text extends `${string}{${infer Name}}${infer Rest}`
  ? Name | PlaceholderOf<Rest>
  : never;
type ValuesOf<Placeholder extends string> = [Placeholder] extends [never]
  ? []
  : [values: Readonly<Record<Placeholder, TextValue>>];
/** One value for each placeholder of a text. If the key is only known at run time, any values will do. */
export type ValuesFor<Key extends MessageKey> = MessageKey extends Key
  ? [values?: TextValues]
  : ValuesOf<PlaceholderOf<(typeof ENGLISH)[Key]>>;

/** Translates a text and fills its placeholders. */
export type Translate = <Key extends MessageKey>(key: Key, ...values: ValuesFor<Key>) => string;

/** The texts of one language; missing ones fall back to English. */
export type Catalogue = { readonly [K in MessageKey]?: string };
/** A translation of one group of English texts. */
export type TextsOf<Group> = { readonly [K in keyof Group]?: string };
