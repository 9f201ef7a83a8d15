import { appendFileSync, existsSync, mkdirSync, readFileSync } from "node:fs";
import { join } from "node:path";

/** The words that the user has added, one per line. */
export function personalDictionary(file: string) {
  return {
    list: () => (existsSync(file) ? readFileSync(file, "utf8").split("\n").filter(Boolean) : []),
    add(word: string) {
      mkdirSync(join(file, ".."), { recursive: true });
      appendFileSync(file, `${word.replaceAll("\n", " ")}\n`);
    },
  };
}
