import type { TextsOf } from "../catalogue";
import type { list as english } from "../en/list";

export const list: TextsOf<typeof english> = {};
