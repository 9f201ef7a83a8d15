import * as groups from "./en";
import { joinGroups } from "./joinGroups";

/** Every text that the program shows, by its key. */
export const ENGLISH = joinGroups(groups);
export type MessageKey = keyof typeof ENGLISH;
