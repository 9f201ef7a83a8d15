import { copyFileSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { zip } from "../../../test/plugins/packages";
import { isProgramFile } from "./programFile";

const folder = mkdtempSync(join(tmpdir(), "program-file-"));
const path = join(folder, "invoice");
afterAll(() => rmSync(folder, { recursive: true }));

const windowsProgram = Buffer.from("MZ\x90\0\x03\0\0\0\x04\0\0\0\xff\xff\0\0", "latin1");
const javaProgram = zip({ "Main.class": "", "META-INF/MANIFEST.MF": "Main-Class: Main" });
/** A Java program whose mark stands behind the long name of its first file. Its directory is damaged. */
const markedProgram = Buffer.from(
  `PK\x03\x04${"\0".repeat(22)}\xd0\x07\x04\0${"a".repeat(2000)}\xfe\xca`,
  "latin1",
);

/** An installer or an Office document, whose root folder has this class. */
function oleFile(rootClass: string): Buffer {
  const file = Buffer.alloc(2048);
  file.write("d0cf11e0a1b11ae1", "hex");
  file.writeUInt16LE(9, 30);
  file.writeUInt32LE(2, 48);
  file.write(rootClass, 1536 + 80, "hex");
  return file;
}

test.each([
  ["Windows program", windowsProgram],
  ["Windows shortcut", Buffer.from("L\0\0\0\x01\x14\x02\0\0\0\0\0\xc0", "latin1")],
  ["script", "#!/bin/sh\nid"],
  ["launcher", `${"# Config File\n".padEnd(3000, "#")}\n[Desktop Entry]\nExec=id`],
  ["Java program", javaProgram],
  ["Windows installer", oleFile("84100c0000000000c000000000000046")],
  ["Java program with a mark", markedProgram],
  ["Java program with a comment at its end", withComment(javaProgram, "Invoice")],
])("a %s is a program", async (_, content) => {
  writeFileSync(path, content);
  expect(await isProgramFile(path)).toBe(true);
});

test("a Linux program is a program", async () => {
  copyFileSync("/bin/true", path);
  expect(await isProgramFile(path)).toBe(true);
});

test.each([
  ["text", "MZ 12 is the number of your invoice. Grüße"],
  ["PDF", "%PDF-1.7\n%\xe2\xe3"],
  ["ODT document", zip({ mimetype: "application/vnd.oasis.opendocument.text", "META-INF/manifest.xml": "" })],
  ["DOC document", oleFile("0609020000000000c000000000000046")],
  ["EPUB book", zip({ mimetype: "application/epub+zip", "META-INF/container.xml": "" })],
  ["DOCX document", zip({ "[Content_Types].xml": "", "word/document.xml": "" })],
  [
    "archive with programs",
    zip({ "a.exe": windowsProgram, "a.jar": javaProgram, "a/META-INF/MANIFEST.MF": "" }),
  ],
  ["damaged archive", javaProgram.subarray(0, 60)],
  ["empty file", ""],
])("a %s is none", async (_, content) => {
  writeFileSync(path, content);
  expect(await isProgramFile(path)).toBe(false);
});

function withComment(archive: Buffer, comment: string): Buffer {
  const whole = Buffer.concat([archive, Buffer.from(comment)]);
  whole.writeUInt16LE(comment.length, archive.length - 2);
  return whole;
}
