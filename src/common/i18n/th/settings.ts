import type { TextsOf } from "../catalogue";
import type { settings as english } from "../en/settings";

export const settings: TextsOf<typeof english> = {};
