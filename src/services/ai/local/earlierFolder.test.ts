import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { adoptEarlierFolder } from "./earlierFolder";

let home: string;

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "models-"));
});
afterEach(() => rmSync(home, { recursive: true }));

const earlier = () => join(home, "AppData", "Local", "Nuvelo Mail", "ai");
const current = () => join(home, ".local", "share", "nuvelo-mail", "ai");
function addModel(folder: string, name: string): void {
  mkdirSync(join(folder, "models"), { recursive: true });
  writeFileSync(join(folder, "models", name), name);
}

it.each([
  ["all at once", []],
  ["into a folder that has some already", ["b.gguf", "c.gguf.part"]],
])("models of earlier versions are moved: %s", (_, existing) => {
  for (const name of existing) addModel(current(), name);
  addModel(earlier(), "a.gguf");
  expect(adoptEarlierFolder(earlier(), current())).toBe(current());
  expect(readdirSync(join(current(), "models"))).toEqual(["a.gguf", ...existing]);
  expect(existsSync(join(home, "AppData"))).toBe(false);
});

it("models that can't be moved are used where they are", () => {
  addModel(earlier(), "a.gguf");
  writeFileSync(join(home, ".local"), "a file where the folder should be");
  expect(adoptEarlierFolder(earlier(), current())).toBe(earlier());
  expect(readdirSync(join(earlier(), "models"))).toEqual(["a.gguf"]);
});
