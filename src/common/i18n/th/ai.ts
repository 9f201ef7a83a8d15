import type { TextsOf } from "../catalogue";
import type { ai as english } from "../en/ai";

export const ai: TextsOf<typeof english> = {};
