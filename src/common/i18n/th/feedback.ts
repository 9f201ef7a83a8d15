import type { TextsOf } from "../catalogue";
import type { feedback as english } from "../en/feedback";

export const feedback: TextsOf<typeof english> = {};
