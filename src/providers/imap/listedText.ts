import { safeDisplayName } from "../../common/addresses";
import { withoutBidiOverrides } from "../../common/html/withoutInvisibleChars";

/*
 * Texts from a header, as lists show them. A sender can put a hundred thousand words there, which would stall the window.
 */

const TEXT_MAX = 2000;
const NAME_MAX = 200;

export const toListedText = (text = ""): string => withoutBidiOverrides(text.slice(0, TEXT_MAX));

export const toListedName = (name = ""): string =>
  safeDisplayName(withoutBidiOverrides(name.slice(0, NAME_MAX)));
