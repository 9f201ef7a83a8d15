import type { TextsOf } from "../catalogue";
import type { aiPage as english } from "../en/aiPage";

export const aiPage: TextsOf<typeof english> = {};
