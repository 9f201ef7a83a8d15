import { readFileSync } from "node:fs";
import nspell, { type Checker } from "nspell";
import { exposeToMainThread } from "../../core/workerThreads/exposeToMainThread";

/** A language's word list (`dic`) and its rules for word forms (`aff`). */
export interface Dictionary {
  aff: string;
  dic: string;
}

const checkers = new Map<string, Checker>();

function checkerOf({ aff, dic }: Dictionary): Checker {
  const checker = checkers.get(dic) ?? nspell(readFileSync(aff), readFileSync(dic));
  checkers.set(dic, checker);
  return checker;
}

/** Null for a word that one of the dictionaries has. */
async function suggest(
  word: string,
  dictionaries: readonly Dictionary[],
  ownWords: readonly string[],
): Promise<string[] | null> {
  const chosen = dictionaries.map(checkerOf);
  for (const own of ownWords) chosen[0]?.add(own);
  if (chosen.some((checker) => checker.correct(word))) return null;
  return [...new Set(chosen.flatMap((checker) => checker.suggest(word)))];
}

const work = { suggest };
export type SpellingWork = typeof work;

exposeToMainThread(work);
