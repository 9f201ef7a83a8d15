import { ENGLISH } from "./english";
import { THAI } from "./thai";
import { translator } from "./translator";

/** The texts as they stand in the catalogues. */
export const translate = translator(ENGLISH, THAI);
