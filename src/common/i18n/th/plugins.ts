import type { TextsOf } from "../catalogue";
import type { plugins as english } from "../en/plugins";

export const plugins: TextsOf<typeof english> = {};
