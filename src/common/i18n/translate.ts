import { ENGLISH } from "./english";
import { THAI } from "./thai";
import { translator } from "./translator";

/** Looks up texts exactly as the catalogues have them. */
export const translate = translator(ENGLISH, THAI);
