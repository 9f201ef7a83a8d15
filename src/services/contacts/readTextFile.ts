import { readFile } from "node:fs/promises";
import type { Locale } from "../../common/i18n/catalogue";
import { nextTurn } from "../../core/turns";

/** Spreadsheet programs still save tables in their country's legacy encoding. */
const LEGACY_ENCODINGS = { en: "windows-1252", th: "windows-874" };
const DECODE_BATCH = 1024 * 1024;

/** Reads a text file in whichever encoding it has. */
export async function readTextFile(path: string, locale: Locale): Promise<string> {
  const bytes = await readFile(path);
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return decode(bytes, "utf-16le");
  try {
    return await decode(bytes, "utf-8", true);
  } catch {
    return decode(bytes, LEGACY_ENCODINGS[locale]);
  }
}

async function decode(bytes: Buffer, encoding: string, fatal = false): Promise<string> {
  const decoder = new TextDecoder(encoding, { fatal });
  let text = "";
  for (let at = 0; at < bytes.length; at += DECODE_BATCH) {
    text += decoder.decode(bytes.subarray(at, at + DECODE_BATCH), { stream: true });
    await nextTurn();
  }
  return text + decoder.decode();
}
