import type { TextsOf } from "../catalogue";
import type { inbox as english } from "../en/inbox";

export const inbox: TextsOf<typeof english> = {};
