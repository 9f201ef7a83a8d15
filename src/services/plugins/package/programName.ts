import { BRAND } from "../../../common/brand";
import { readAsLatin } from "../../../core/risk/lookalike";

/** "Notes for Nuvelo Mail" doesn't pose as the program. */
const MENTION = new RegExp(`\\S(?: for| ?สำหรับ) ${BRAND}$`);
/** These could show a name backwards. */
const DIRECTION_CHANGES = /[\u202a-\u202e\u2066-\u2069]/;
const INVISIBLE = /\p{M}|\p{Default_Ignorable_Code_Point}/gu;

/** The letters of these scripts look like Latin ones only if `readAsLatin` knows them. */
const COMMON_SCRIPTS =
  "Greek Cyrillic Armenian Georgian Hebrew Arabic Ethiopic Thai Lao Khmer Myanmar Tibetan Sinhala Devanagari Bengali Gurmukhi Gujarati Oriya Tamil Telugu Kannada Malayalam Han Hiragana Katakana Hangul";
/** Any other character may stand for any letter, such as a circle or one of the Lisu script for an O. */
const MAYBE_A_LETTER = `[^a-z0-9\\p{P}\\p{Z}\\p{C}${COMMON_SCRIPTS.replace(/\w+/g, "\\p{Script=$&}")}]`;

/** In lower case, with the Latin letters that a reader sees in it. */
const asRead = (text: string): string =>
  // The Greek letter looks like an N only as a capital.
  readAsLatin(text.normalize("NFKD").replaceAll("Ν", "N").toLowerCase()).replace(INVISIBLE, "");

/** Finds a name with anything but letters between its own. */
function patternOf(name: string): RegExp {
  const letters = Array.from(asRead(name), (letter) => `(?:${letter}|${MAYBE_A_LETTER})`);
  return new RegExp(letters.join("[^\\p{L}\\p{N}]*"), "u");
}

/** The first word of the program's name, which nobody else's has, and its Thai spelling. */
const OWN_NAMES = [BRAND.split(" ")[0]!, "นูเวโล"].map(patternOf);

/** Whether a text that the window shows could be taken for the program's own name. */
export function posesAsProgram(text: string): boolean {
  const read = asRead(text.replace(MENTION, ""));
  return DIRECTION_CHANGES.test(text) || OWN_NAMES.some((name) => name.test(read));
}

export const hasLetters = (text: string): boolean => /[\p{L}\p{N}]/u.test(asRead(text));
