import { readFileSync } from "node:fs";
import { PNG } from "pngjs";

/** Decodes a PNG file. The program itself has its icon built in, since this would cost every start 30 ms. */
export function readIcon(/** @type {string} */ path) {
  const { width, height, data } = PNG.sync.read(readFileSync(path));
  const argb = Buffer.alloc(data.length);
  for (let at = 0; at < data.length; at += 4) {
    argb[at] = data[at + 3] ?? 0;
    data.copy(argb, at + 1, at, at + 3);
  }
  return { width, height, argb };
}
