import { type FileHandle, open } from "node:fs/promises";

/** A Linux program or AppImage, a script, and a Windows shortcut, which can run any command. */
const PROGRAM_STARTS = ["\x7fELF", "#!", "L\0\0\0\x01\x14\x02\0"];
const WINDOWS_PROGRAM_START = "MZ";
/** A launcher can run any command. A desktop takes a file for one by these texts, whatever its name is. */
const LAUNCHER = /\[(?:KDE )?Desktop Entry\]|^(?:\[Desktop Action|# (?:KDE )?Config File)/;
/** Text has none of these characters, but every program has. */
const BINARY = /[^\t\n\f\r\x1b -\xff]/;

/** Windows installs programs from such files. They have the format of old Office documents, but a class of their own. */
const OLE_START = "\xd0\xcf\x11\xe0\xa1\xb1\x1a\xe1";
const INSTALLER_CLASS = /^[\x82-\x86]\x10\x0c\0{5}\xc0\0{6}F/;

const ZIP_START = "PK\x03\x04";
const ZIP_END = { signature: "PK\x05\x06", bytes: 22, maxComment: 0xffff };
/** Enough for some 50,000 files. */
const ZIP_DIRECTORY_MAX = 4 * 1024 * 1024;
/** The directory entry of the file that makes an archive a Java program; in a subfolder it would mean nothing. */
const JAVA_MANIFEST = /PK\x01\x02.{24}\x14\0.{16}META-INF\/MANIFEST\.MF/is;
/** By this mark behind the first file's name, desktops recognise a Java program, whatever the directory says. */
const JAVA_MARK = "\xfe\xca";

/** Whether a desktop may run a file instead of showing it, judged by its content: names and stated types can lie. */
export async function isProgramFile(path: string): Promise<boolean> {
  const file = await open(path);
  try {
    const start = await readText(file, 0, 1024);
    if (PROGRAM_STARTS.some((signature) => start.startsWith(signature)) || LAUNCHER.test(start)) return true;
    if (start.startsWith(WINDOWS_PROGRAM_START)) return BINARY.test(start);
    if (start.startsWith(OLE_START)) return INSTALLER_CLASS.test(await readOleClass(file, start));
    return start.startsWith(ZIP_START) && (await isJavaProgram(file, start));
  } finally {
    await file.close();
  }
}

/** The class of the root folder, which tells what kind of file it is. */
function readOleClass(file: FileHandle, start: string): Promise<string> {
  const header = Buffer.from(start.padEnd(52, "\0"), "latin1");
  const sectorBytes = header[30] === 12 ? 4096 : 512;
  return readText(file, (header.readUInt32LE(48) + 1) * sectorBytes + 80, 16);
}

async function isJavaProgram(file: FileHandle, start: string): Promise<boolean> {
  const nameLength = Buffer.from(start.padEnd(30, "\0"), "latin1").readUInt16LE(26);
  if ((await readText(file, 30 + nameLength, 2)) === JAVA_MARK) return true;
  return JAVA_MANIFEST.test(await readZipDirectory(file));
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
