import type { Catalogue } from "./catalogue";
import { joinGroups } from "./joinGroups";
import * as groups from "./th";

/** The Thai texts; a key that is missing here shows in English. */
export const THAI: Catalogue = joinGroups(groups);
