import type { TextsOf } from "../catalogue";
import type { editor as english } from "../en/editor";

export const editor: TextsOf<typeof english> = {};
