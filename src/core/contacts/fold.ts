const LETTER_REPLACEMENTS: Record<string, string> = {
  ß: "ss",
  æ: "ae",
  œ: "oe",
  ø: "o",
  đ: "d",
  ð: "d",
  ł: "l",
  þ: "th",
  ı: "i",
};
const REPLACED_LETTERS = new RegExp(`[${Object.keys(LETTER_REPLACEMENTS).join("")}]`, "giu");
const ACCENTS = /[\u0300-\u036f\u1ab0-\u1aff\u1dc0-\u1dff\u20d0-\u20ff\ufe20-\ufe2f\u064b-\u065f]/g;

/** Folds text for searching: removes case and the accents of European and Arabic letters. */
export function foldText(text: string): string {
  return text
    .replace(REPLACED_LETTERS, (letter) => LETTER_REPLACEMENTS[letter.toLowerCase()]!)
    .normalize("NFKD")
    .replace(ACCENTS, "")
    .toLowerCase();
}
