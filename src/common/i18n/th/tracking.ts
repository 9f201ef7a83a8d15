import type { TextsOf } from "../catalogue";
import type { tracking as english } from "../en/tracking";

export const tracking: TextsOf<typeof english> = {};
