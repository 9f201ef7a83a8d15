/**
 * The index of a character's first occurrence outside quotation marks, or -1. Takes linear time, whatever the input.
 */
export function indexOfUnquoted(text: string, wanted: string, from: number, quotes: string): number {
  let open = "";
  for (let at = from; at < text.length; at++) {
    const character = text[at]!;
    if (open) {
      if (character === open) open = "";
    } else if (character === wanted) return at;
    else if (quotes.includes(character)) open = character;
  }
  return -1;
}
