import type { TextsOf } from "../catalogue";
import type { contacts as english } from "../en/contacts";

export const contacts: TextsOf<typeof english> = {};
