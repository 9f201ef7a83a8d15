/** Letters of the languages written without blanks between words: Thai, Lao, Burmese, Khmer, Chinese, Japanese. */
const LETTER = "[\\u0e01-\\u0eff\\u1000-\\u109f\\u1780-\\u17ff\\u3005-\\u3007\\u3041-\\u30ff\\u3400-\\u9fff]";
/** The segmenter takes ever longer for each letter of a long text, so it gets a little at a time. */
const PIECES = new RegExp(`${LETTER}{1,200}`, "g");
const UNFINISHED = new RegExp(`${LETTER}{1,12}$`);
/** What follows in a longer text is found by the beginnings of its phrases only: more would hold up the program. */
const MOST_LETTERS = 20_000;

const segmenter = new Intl.Segmenter("en", { granularity: "word" });

/** Text as the full-text index needs it, which takes everything between two blanks for one word. */
export function spaceWords(text: string): string {
  let spaced = 0;
  return text.replace(PIECES, (piece) => {
    if (spaced > MOST_LETTERS) return piece;
    spaced += piece.length;
    return signsAsLetters(withBlanks(piece));
  });
}

/** Puts blanks between the words of a short text, such as a question, and changes nothing else. */
export const separateWords = (text: string): string => text.replace(PIECES, withBlanks);

export const isUnspaced = (word: string): boolean => UNFINISHED.test(word);

function withBlanks(piece: string): string {
  const words = Array.from(segmenter.segment(piece.normalize("NFC")), ({ segment }) => segment);
  return ` ${words.join(" ")} `;
}

/** The index takes vowel and tone signs for blanks, but private characters for letters. */
const signsAsLetters = (text: string) =>
  text.replace(/\p{M}/gu, (sign) => String.fromCharCode(sign.charCodeAt(0) + 0xd200));

/** A full-text term for texts that have a word, or several in a row, beginning with this one. */
export function beginningWith(word: string): string {
  const spaced = spaceWords(word);
  if (spaced === word) return `"${word}"*`;
  // Mail that was indexed as it stands has a word's end at each sign.
  const terms = [/\p{M}$/u.test(word) ? `"${word}"` : `"${word}"*`, `"${spaced}"*`];
  // The beginning of a word is often taken for other words, so the last one may begin at any letter.
  const ending = UNFINISHED.exec(word)?.[0] ?? "";
  for (let start = word.length - ending.length; start < word.length; start++) {
    terms.push(`"${spaceWords(word.slice(0, start))} ${signsAsLetters(word.slice(start))}"*`);
  }
  return `(${terms.join(" OR ")})`;
}
