import { BRAND } from "../../../common/brand";
import { readAsLatin } from "../../../core/risk/lookalike";

/** "Notes for Nuvelo Mail" doesn't pose as the program. */
const MENTION = new RegExp(`\\S(?: for| ?สำหรับ) ${BRAND}$`);
/** These could show a name backwards. */
const DIRECTION_CHANGES = /[\u202a-\u202e\u2066-\u2069]/;
const INVISIBLE = /\p{M}|\p{Default_Ignorable_Code_Point}/gu;

/** Each letter and digit as the Latin letter that it looks like, in lower case. */
const wordsOf = (text: string): string[] =>
  // The Greek letter looks like an N only as a capital.
  readAsLatin(text.normalize("NFKD").replaceAll("Ν", "N").toLowerCase())
    .replace(INVISIBLE, "")
    .match(/[\p{L}\p{N}]+/gu) ?? [];

/** The first word of the program's name, which nobody else's has, and its Thai spelling. */
const OWN_NAMES = [BRAND.split(" ")[0]!, "นูเวโล"].flatMap(wordsOf);

/** Whether a text that the window shows could be taken for the program's own name. */
export function posesAsProgram(text: string): boolean {
  const words = wordsOf(text.replace(MENTION, ""));
  // "N u v e l o" does, too, but Manu Veloso may use her name.
  const isNamed = (name: string) =>
    words.some((word) => word.includes(name)) || words.join("").startsWith(name);
  return DIRECTION_CHANGES.test(text) || OWN_NAMES.some(isNamed);
}

export const hasLetters = (text: string): boolean => wordsOf(text).length > 0;
