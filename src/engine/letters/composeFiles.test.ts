import { appendFileSync, lstatSync, truncateSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, expect, it } from "vitest";
import { TestEngine } from "../../../test/fixtures/engine";
import { MB } from "../../common/messageSize";
import { readEncryptedFile } from "./composeFiles";

const program = new TestEngine();
const { compose } = program.engine;
afterAll(() => program.close());

const put = (name: string, text: string) => {
  const path = join(program.folder, name);
  writeFileSync(path, text);
  return path;
};
const read = async (path: string) => (await readEncryptedFile(program.context, path))?.toString();

it("copies a file that is still being written once it is complete", async () => {
  const original = put("offer.txt", "900");
  const { path, size } = await compose.attachFile(original, "text/plain");
  expect(size).toBeUndefined();
  appendFileSync(original, " euro");
  expect(await read(path!)).toBe("900 euro");
  expect(await compose.fileSizes([path!])).toEqual([8]);
  writeFileSync(original, "700 euro");
  expect(await read(path!)).toBe("900 euro");
});

it("reads a file that is too large to copy where the user has it", async () => {
  const original = put("film.mp4", "");
  truncateSync(original, 65 * MB);
  utimesSync(original, 1, 1);
  const { path, size } = await compose.attachFile(original, "video/mp4");
  expect(await compose.fileSizes([path!])).toEqual([size]);
  expect(lstatSync(path!).isSymbolicLink()).toBe(true);
  expect(await read(path!)).toBeUndefined();
});
