import type { TextsOf } from "../catalogue";
import type { shell as english } from "../en/shell";

export const shell: TextsOf<typeof english> = {};
