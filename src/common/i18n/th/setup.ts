import type { TextsOf } from "../catalogue";
import type { setup as english } from "../en/setup";

export const setup: TextsOf<typeof english> = {};
