import type { TextsOf } from "../catalogue";
import type { compose as english } from "../en/compose";

export const compose: TextsOf<typeof english> = {};
