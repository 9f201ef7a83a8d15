export interface DiffSpan {
  kind: "same" | "del" | "ins";
  text: string;
}

/** With more word pairs than this, the texts are shown one after the other instead of being compared. */
const PAIRS_MAX = 400_000;

/** Words and the white space between them. */
const splitWords = (text: string) => text.match(/\s+|\S+/g) ?? [];

/** The word-by-word difference between two texts. */
export function wordDiff(before: string, after: string): DiffSpan[] {
  const old = splitWords(before);
  const fresh = splitWords(after);
  const spans: DiffSpan[] = [];
  const add = (kind: DiffSpan["kind"], text: string) => {
    const last = spans.at(-1);
    if (last?.kind === kind) last.text += text;
    else spans.push({ kind, text });
  };
  if (old.length * fresh.length > PAIRS_MAX) {
    add("del", before);
    add("ins", after);
    return spans;
  }

  const common = commonLengths(old, fresh);
  const width = fresh.length + 1;
  let i = 0;
  let j = 0;
  while (i < old.length && j < fresh.length) {
    if (old[i] === fresh[j]) {
      add("same", old[i++]!);
      j++;
    } else if (common[(i + 1) * width + j]! >= common[i * width + j + 1]!) add("del", old[i++]!);
    else add("ins", fresh[j++]!);
  }
  for (; i < old.length; i++) add("del", old[i]!);
  for (; j < fresh.length; j++) add("ins", fresh[j]!);
  return spans;
}

/** A table stored row by row: [i, j] is the length of the longest common subsequence from there on. */
function commonLengths(old: string[], fresh: string[]): Uint32Array {
  const width = fresh.length + 1;
  const lengths = new Uint32Array((old.length + 1) * width);
  for (let i = old.length - 1; i >= 0; i--) {
    for (let j = fresh.length - 1; j >= 0; j--) {
      const at = i * width + j;
      lengths[at] =
        old[i] === fresh[j] ? lengths[at + width + 1]! + 1 : Math.max(lengths[at + width]!, lengths[at + 1]!);
    }
  }
  return lengths;
}
