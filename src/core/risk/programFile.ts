import { type FileHandle, open } from "node:fs/promises";

/** A Linux program or AppImage, a script, and a Windows shortcut, which can run any command. */
const PROGRAM_STARTS = ["\x7fELF", "#!", "L\0\0\0\x01\x14\x02\0"];
const WINDOWS_PROGRAM_START = "MZ";
/** A launcher can run any command. A desktop takes a file for one by these texts, whatever its name is. */
const LAUNCHER = /\[(?:KDE )?Desktop Entry\]|^(?:\[Desktop Action|# (?:KDE )?Config File)/;
/** Text has none of these characters, but every program has. */
const BINARY = /[^\t\n\f\r\x1b -\xff]/;

const ZIP_START = "PK\x03\x04";
const ZIP_END = { signature: "PK\x05\x06", bytes: 22, maxComment: 0xffff };
/** Enough for some 50,000 files. */
const ZIP_DIRECTORY_MAX = 4 * 1024 * 1024;
/** The directory entry of the file that makes an archive a Java program; in a subfolder it would mean nothing. */
const JAVA_MANIFEST = /PK\x01\x02.{24}\x14\0.{16}META-INF\/MANIFEST\.MF/is;

/** Whether a desktop may run a file instead of showing it, judged by its content: names and stated types can lie. */
export async function isProgramFile(path: string): Promise<boolean> {
  const file = await open(path);
  try {
    const start = await readText(file, 0, 1024);
    if (PROGRAM_STARTS.some((signature) => start.startsWith(signature)) || LAUNCHER.test(start)) return true;
    if (start.startsWith(WINDOWS_PROGRAM_START)) return BINARY.test(start);
    return start.startsWith(ZIP_START) && JAVA_MANIFEST.test(await readZipDirectory(file));
  } finally {
    await file.close();
  }
}

/** The list of an archive's files, which is at its end; "" if it is damaged. */
async function readZipDirectory(file: FileHandle): Promise<string> {
  const { size } = await file.stat();
  const tailStart = Math.max(0, size - ZIP_END.bytes - ZIP_END.maxComment);
  const tail = await readText(file, tailStart, size - tailStart);
  const end = tail.lastIndexOf(ZIP_END.signature);
  if (end < 0 || end + ZIP_END.bytes > tail.length) return "";
  const length = Buffer.from(tail, "latin1").readUInt32LE(end + 12);
  const directoryEnd = tailStart + end;
  if (length > directoryEnd) return "";
  return readText(file, directoryEnd - length, Math.min(length, ZIP_DIRECTORY_MAX));
}

/** One character for each byte. */
async function readText(file: FileHandle, position: number, length: number): Promise<string> {
  const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, position);
  return buffer.toString("latin1", 0, bytesRead);
}
