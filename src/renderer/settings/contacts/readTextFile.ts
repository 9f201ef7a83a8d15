import { currentLocale } from "../../i18n/t";

/** Spreadsheet programs still save tables in their country's legacy encoding. */
const LEGACY_ENCODINGS = { en: "windows-1252", th: "windows-874" };

export async function readTextFile(file: Blob): Promise<string> {
  const bytes = new Uint8Array(await file.arrayBuffer());
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return new TextDecoder("utf-16le").decode(bytes);
  try {
    return new TextDecoder("utf-8", { fatal: true }).decode(bytes);
  } catch {
    return new TextDecoder(LEGACY_ENCODINGS[currentLocale()]).decode(bytes);
  }
}
