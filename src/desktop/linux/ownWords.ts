import { appendFileSync, existsSync, mkdirSync, readFileSync } from "node:fs";
import { join } from "node:path";

/** The words that the person has added, one a line. */
export function ownWords(file: string) {
  return {
    list: () => (existsSync(file) ? readFileSync(file, "utf8").split("\n").filter(Boolean) : []),
    add(word: string) {
      mkdirSync(join(file, ".."), { recursive: true });
      appendFileSync(file, `${word.replaceAll("\n", " ")}\n`);
    },
  };
}
