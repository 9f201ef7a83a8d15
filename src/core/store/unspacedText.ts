/** Letters of the languages written without spaces between words: Thai, Lao, Burmese, Khmer, Chinese, Japanese. */
const LETTER = "[\\u0e01-\\u0eff\\u1000-\\u109f\\u1780-\\u17ff\\u3005-\\u3007\\u3041-\\u30ff\\u3400-\\u9fff]";
/** The segmenter gets slower per letter as a text grows, so it is given small pieces. */
const PIECES = new RegExp(`${LETTER}{1,200}`, "g");
const UNSPACED_ENDING = new RegExp(`${LETTER}{1,12}$`);
/** Text beyond this limit is found only by the start of each phrase: segmenting more would block the program. */
const LETTERS_MAX = 20_000;

/** Invisible characters that decide the direction of the text around them. */
const DIRECTIONS = /[\u200e\u200f\u202a-\u202e\u2066-\u2069]/g;

const segmenter = new Intl.Segmenter("en", { granularity: "word" });

/** Prepares text for the full-text index, which treats everything between two spaces as one word. */
export function toIndexText(text: string): string {
  let letterCount = 0;
  return text.replace(DIRECTIONS, "").replace(PIECES, (piece) => {
    if (letterCount > LETTERS_MAX) return piece;
    letterCount += piece.length;
    return signsAsLetters(separateWords(piece));
  });
}

/** Puts spaces between the words of a short text, such as a question, and changes nothing else. */
export const insertSpaces = (text: string): string => text.replace(PIECES, separateWords);

export const endsInUnspacedScript = (word: string): boolean => UNSPACED_ENDING.test(word);

function separateWords(piece: string): string {
  const words = Array.from(segmenter.segment(piece.normalize("NFC")), ({ segment }) => segment);
  return ` ${words.join(" ")} `;
}

/** The index treats vowel and tone signs as spaces, but private-use characters as letters. */
const signsAsLetters = (text: string) =>
  text.replace(/\p{M}/gu, (sign) => String.fromCharCode(sign.charCodeAt(0) + 0xd200));

/** Alef, with which many Arabic words begin, also after the article, and its forms with a mark, which many don't type. */
const FIRST_ALEF = /^(\u0627\u0644)?[\u0627\u0623\u0625\u0622]/;

/**
 * A full-text search term that finds all words starting with `word`. In a script without spaces, `word` may itself
 * consist of several words.
 */
export function prefixTerm(word: string): string {
  const spaced = toIndexText(word);
  if (FIRST_ALEF.test(spaced)) {
    const forms = Array.from("\u0627\u0623\u0625\u0622", (alef) => spaced.replace(FIRST_ALEF, `$1${alef}`));
    return `("${forms.join('"* OR "')}"*)`;
  }
  if (spaced === word) return `"${word}"*`;
  // In mail that was indexed without splitting words, every sign ends a word.
  const terms = [/\p{M}$/u.test(word) ? `"${word}"` : `"${word}"*`, `"${spaced}"*`];
  // An unfinished word is often split into other words, so the last word may begin at any letter.
  const ending = UNSPACED_ENDING.exec(word)?.[0] ?? "";
  for (let start = word.length - ending.length; start < word.length; start++) {
    terms.push(`"${toIndexText(word.slice(0, start))} ${signsAsLetters(word.slice(start))}"*`);
  }
  return `(${terms.join(" OR ")})`;
}
