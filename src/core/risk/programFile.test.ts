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

test.each([
  ["Windows program", windowsProgram],
  ["Windows shortcut", Buffer.from("L\0\0\0\x01\x14\x02\0\0\0\0\0\xc0", "latin1")],
  ["script", "#!/bin/sh\nid"],
  ["launcher", `${"# Config File\n".padEnd(3000, "#")}\n[Desktop Entry]\nExec=id`],
  ["Java program", javaProgram],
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
