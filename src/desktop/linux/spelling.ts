import { existsSync } from "node:fs";
import { createRequire } from "node:module";
import { dirname, join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { createThreadProxy } from "../../core/workerThreads/workThread";
import type { Spelling } from "../desktop";
import { sortBySimilarity } from "./sortBySimilarity";
import type { Dictionary, SpellingWork } from "./spellingThread";

type Language = Dictionary & { language: string };

/** The right-click menu opens only after the check, so a slow check is abandoned. */
const REPLY_TIMEOUT_MS = 1500;

/** Checks single words and suggests corrections. A word is correct if one of the chosen languages has it. */
export class SpellChecker implements Spelling {
  private readonly languages = installedLanguages();
  private chosen = this.languages;
  /** Loading a dictionary takes a quarter of a second, and some suggestions take long. */
  private readonly thread: SpellingWork;

  constructor(
    threadScript: string,
    private readonly personalDictionary: { list(): string[]; add(word: string): void },
    private readonly replyTimeoutMs = REPLY_TIMEOUT_MS,
  ) {
    this.thread = createThreadProxy<SpellingWork>(threadScript);
  }

  availableLanguages(): readonly string[] {
    return this.languages.map(({ language }) => language);
  }

  setLanguages(languages: readonly string[]): void {
    this.chosen = this.languages.filter(({ language }) => languages.includes(language));
  }

  addWord(word: string): void {
    this.personalDictionary.add(word);
  }

  /** Null for a word that is correct or can't be checked. */
  async suggest(word: string): Promise<string[] | null> {
    if (this.chosen.length === 0) return null;
    const found = this.thread.suggest(word, this.chosen, this.personalDictionary.list()).catch((error) => {
      console.warn("[desktop] the spelling checker stopped:", error);
      return null;
    });
    const words = await Promise.race([found, sleep(this.replyTimeoutMs, null, { ref: false })]);
    return words && sortBySimilarity(word, words);
  }
}

/** English comes with the program; Thai is available if the system has it. */
function installedLanguages(): Language[] {
  const { resolve } = createRequire(import.meta.url);
  const packaged = (language: string, name: string) => {
    const folder = dirname(resolve(name));
    return { language, aff: join(folder, "index.aff"), dic: join(folder, "index.dic") };
  };
  const thai = { aff: "/usr/share/hunspell/th_TH.aff", dic: "/usr/share/hunspell/th_TH.dic" };
  return [
    packaged("en-US", "dictionary-en"),
    packaged("en-GB", "dictionary-en-gb"),
    { language: "th", ...thai },
  ].filter(({ dic }) => existsSync(dic));
}
