import type { useT } from "../../i18n/useT";
import type { SettingEntry } from "../sections";

export interface SettingHit {
  entry: SettingEntry;
  label: string;
  section: string;
}

const RESULTS_MAX = 12;
/** Separates a setting's texts, so that no match spans two of them. */
const SEPARATOR = " \u0001 ";

/** Removes accents and converts to lower case. */
const fold = (text: string) =>
  text
    .normalize("NFKD")
    .replace(/[\u0300-\u036f]/g, "")
    .toLowerCase();

/** The settings whose texts contain every word, best match first. Matches in the name rank higher. */
export function searchSettings(
  query: string,
  t: ReturnType<typeof useT>,
  entries: readonly SettingEntry[],
): SettingHit[] {
  const words = fold(query).split(/\s+/).filter(Boolean);
  if (words.length === 0) return [];
  return entries
    .flatMap((entry) => {
      const label = t(entry.label);
      const section = t(`settings.nav.${entry.section.id}`);
      const others = [entry.hint, ...(entry.keywords ?? [])].map((key) => (key ? t(key) : ""));
      const everything = fold([label, ...others, section].join(SEPARATOR));
      if (!words.every((word) => everything.includes(word))) return [];
      return { entry, label, section, score: score(fold(label), words) };
    })
    .sort((a, b) => b.score - a.score)
    .slice(0, RESULTS_MAX);
}

function score(label: string, words: string[]): number {
  const first = words[0]!;
  const beginsPart = label.split(/[^\p{L}\p{N}]+/u).some((part) => part.startsWith(first));
  return (
    (words.every((word) => label.includes(word)) ? 10 : 0) +
    (label.startsWith(first) ? 5 : 0) +
    (beginsPart ? 2 : 0)
  );
}
