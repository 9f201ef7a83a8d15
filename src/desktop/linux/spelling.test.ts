import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { buildThread } from "../../../test/fixtures/builtThread";
import { SpellChecker } from "./spelling";

let thread: Awaited<ReturnType<typeof buildThread>>;
let checker: SpellChecker;
const ownWords: string[] = [];

beforeAll(async () => {
  thread = await buildThread(join(import.meta.dirname, "spellingThread.ts"));
  const own = { list: () => ownWords, add: (word: string) => void ownWords.push(word) };
  checker = new SpellChecker(thread.script, own, 60_000);
});
afterAll(() => thread.remove());

test.each([
  ["wrod", "word"],
  ["teh", "the"],
  ["recieve", "receive"],
  ["definately", "definitely"],
])("for %s the first suggestion is %s", async (typed, meant) => {
  expect((await checker.suggest(typed))?.[0]).toBe(meant);
});

test("a word is correct if a chosen language has it or the user has added it", async () => {
  checker.setLanguages(["en-US"]);
  expect(await checker.suggest("colour")).toContain("color");
  checker.setLanguages(["en-US", "en-GB"]);
  expect(await checker.suggest("colour")).toBeNull();
  expect(await checker.suggest("Nuvelo")).not.toBeNull();
  checker.addWord("Nuvelo");
  expect(await checker.suggest("Nuvelo")).toBeNull();
});
