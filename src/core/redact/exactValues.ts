/** A value of this installation in every spelling that a text may have. */
function formsOf(value: string): string[] {
  const base64 = Buffer.from(value).toString("base64");
  return [
    value,
    encodeURIComponent(value.replace(/\p{Surrogate}/gu, "\ufffd")),
    JSON.stringify(value).slice(1, -1),
    value.replaceAll("\\", "/"),
    value.replaceAll("/", "\\"),
    value.replaceAll("\\", "\\\\"),
    base64,
    base64.replace(/=+$/, ""),
  ];
}

const escapeRegExp = (text: string) => text.replace(/[\\^$.*+?()[\]{}|/]/g, "\\$&");
const isAddress = (value: string) => /^[^\s@]+@[^\s@]+$/.test(value);

export type Replacer = (text: string) => string;

/**
 * Replaces exact values, the longest first. All of them become one pattern: with hundreds of private folders, one
 * replacement after the other took milliseconds a line.
 */
export function createExactReplacer(
  values: readonly string[],
  placeholder: string,
  minLength: number,
): Replacer {
  const wanted = [...new Set(values.map((value) => value.trim()))]
    .filter((value) => value.length >= minLength)
    .sort((a, b) => b.length - a.length);
  const replacements = new Map<string, string>();
  for (const value of wanted) {
    const replacement = placeholder === "<removed>" && isAddress(value) ? "<email>" : placeholder;
    for (const form of formsOf(value)) {
      const key = form.toLowerCase();
      if (form.length >= minLength && !replacements.has(key)) replacements.set(key, replacement);
    }
  }
  if (replacements.size === 0) return (text) => text;
  const longestFirst = [...replacements.keys()].sort((a, b) => b.length - a.length);
  const pattern = new RegExp(longestFirst.map(escapeRegExp).join("|"), "giu");
  return (text) => text.replace(pattern, (found) => replacements.get(found.toLowerCase()) ?? placeholder);
}
