import type { TextsOf } from "../catalogue";
import type { notices as english } from "../en/notices";

export const notices: TextsOf<typeof english> = {};
