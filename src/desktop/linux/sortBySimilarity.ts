/** Two swapped letters are the most common typo. */
const SWAP_COST = 0.5;
/** The first letter is seldom the wrong one. */
const OTHER_START_COST = 0.5;

/** How far a word is from what was typed: letters changed, left out, added, or swapped. */
function distance(typedWord: string, word: string): number {
  const rows: number[][] = [[...word, ""].map((_, column) => column)];
  for (let i = 1; i <= typedWord.length; i++) {
    const [above, row] = [rows[i - 1]!, [i]];
    for (let j = 1; j <= word.length; j++) {
      const changed = above[j - 1]! + Number(typedWord[i - 1] !== word[j - 1]);
      row[j] = Math.min(changed, above[j]! + 1, row[j - 1]! + 1);
      const isSwapped =
        i > 1 && j > 1 && typedWord[i - 1] === word[j - 2] && typedWord[i - 2] === word[j - 1];
      if (isSwapped) row[j] = Math.min(row[j]!, rows[i - 2]![j - 2]! + SWAP_COST);
    }
    rows.push(row);
  }
  return rows.at(-1)!.at(-1)! + (typedWord[0] === word[0] ? 0 : OTHER_START_COST);
}

/** Sorts the words by similarity to the typed one. Ties keep the checker's order. */
export function sortBySimilarity(typedWord: string, words: readonly string[]): string[] {
  const lower = typedWord.toLowerCase();
  const distances = new Map(words.map((word) => [word, distance(lower, word.toLowerCase())]));
  return words.toSorted((a, b) => distances.get(a)! - distances.get(b)!);
}
