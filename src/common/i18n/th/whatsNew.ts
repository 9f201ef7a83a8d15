import type { TextsOf } from "../catalogue";
import type { whatsNew as english } from "../en/whatsNew";

export const whatsNew: TextsOf<typeof english> = {};
