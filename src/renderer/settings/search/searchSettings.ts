import type { MessageKey } from "../../../common/i18n/english";
import type { Translate } from "../../i18n/useT";
import { SETTING_TEXTS, type SettingId, type SettingTexts } from "../settingTexts";

const SETTINGS = Object.entries(SETTING_TEXTS) as [SettingId, SettingTexts<SettingId>][];

/** A setting is found by its own texts and those of its parts. */
function searchedTexts(id: SettingId): MessageKey[] {
  const found = SETTINGS.filter(([other, texts]) => id === ("partOf" in texts ? texts.partOf : other));
  return found.flatMap(([, { label, hint, keywords = [] }]) => [label, hint ?? [], keywords].flat());
}

/** The settings that the search lists. */
export const SETTING_ENTRIES = SETTINGS.flatMap(([id, texts]) =>
  "section" in texts ? { id, searched: searchedTexts(id), ...texts } : [],
);

export type SettingEntry = (typeof SETTING_ENTRIES)[number];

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
export function searchSettings(query: string, t: Translate, entries: readonly SettingEntry[]): SettingHit[] {
  const words = fold(query).split(/\s+/).filter(Boolean);
  if (words.length === 0) return [];
  return entries
    .flatMap((entry) => {
      const label = t(entry.label);
      const section = t(`settings.nav.${entry.section}`);
      const everything = fold([...entry.searched.map((key) => t(key)), section].join(SEPARATOR));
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
