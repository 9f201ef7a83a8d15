import type { TextsOf } from "../catalogue";
import type { reader as english } from "../en/reader";

export const reader: TextsOf<typeof english> = {};
