import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { buildThread } from "../../../test/fixtures/builtThread";
import { SpellChecker } from "./spelling";

let thread: Awaited<ReturnType<typeof buildThread>>;
let checker: SpellChecker;
const ownWords: string[] = [];

beforeAll(async () => {
  thread = await buildThread(join(import.meta.dirname, "spellingThread.ts"));
  checker = new SpellChecker(thread.script, {
    list: () => ownWords,
    add: (word) => void ownWords.push(word),
  });
});
afterAll(() => thread.remove());

// A question that takes long, as on a busy machine, ends without an answer: it is asked again.
test.each([
  ["wrod", "word"],
  ["teh", "the"],
  ["recieve", "receive"],
  ["definately", "definitely"],
])("for %s the first suggestion is %s", async (typed, meant) => {
  await expect.poll(async () => (await checker.suggest(typed))?.[0]).toBe(meant);
});

test("a word is right in one of the chosen languages, or once the user has added it", async () => {
  checker.setLanguages(["en-US"]);
  await expect.poll(() => checker.suggest("colour")).toContain("color");
  checker.setLanguages(["en-US", "en-GB"]);
  expect(await checker.suggest("colour")).toBeNull();
  await expect.poll(() => checker.suggest("Nuvelo")).not.toBeNull();
  checker.addWord("Nuvelo");
  expect(await checker.suggest("Nuvelo")).toBeNull();
});
