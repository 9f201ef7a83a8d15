import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import {
  deriveAttachmentKey,
  deriveLegacyAttachmentKeys,
  readAttachment,
  writeEncrypted,
} from "./attachmentFile";
import { AttachmentVault } from "./attachmentVault";

const dbKey = Buffer.from(Array.from({ length: 32 }, (_, byte) => byte)).toString("hex");
const hello = Buffer.from("hello");
let folder: string;
let vault: AttachmentVault;
const at = (name: string) => join(folder, name);
const openVault = () => new AttachmentVault(dbKey, at("tmp"));
const isEncrypted = (path: string) => readFileSync(path).subarray(0, 8).toString() === "ZM47ATT1";

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "vault-"));
  vault = openVault();
});

afterEach(() => rmSync(folder, { recursive: true, force: true }));

it("reads and writes the files of other versions", async () => {
  const key = deriveAttachmentKey(dbKey);
  expect(key.toString("hex")).toBe("664726dd16572a51c601881764c0d4d64ac64bb11635a1376711dbe6d9828e5f");
  const file = "5a4d34374154543100000000000000000000000003fb64c2d6f8a90c71b1ff1d0c7296c32a62c5f298";
  writeFileSync(at("older"), Buffer.from(file, "hex"));
  expect(await readAttachment({ keys: [key], allowsUnencrypted: false }, at("older"))).toEqual(hello);
  const [formerKey] = deriveLegacyAttachmentKeys(dbKey);
  await writeEncrypted(formerKey!, at("former"), hello);
  expect(await vault.readBytes(at("former"))).toEqual(hello);
});

it.each([0, 5, 300_000])("returns %i bytes, whole and as a file", async (length) => {
  const bytes = Buffer.alloc(length, "x");
  await vault.save(at("a"), bytes);
  expect(isEncrypted(at("a"))).toBe(true);
  expect((await vault.readBytes(at("a"))).equals(bytes)).toBe(true);
  await vault.exportTo(at("a"), at("out"));
  expect(readFileSync(at("out")).equals(bytes)).toBe(true);
});

it("keeps the user's existing file when a damaged one can't be saved over it", async () => {
  await vault.save(at("a"), hello);
  const damaged = readFileSync(at("a"));
  damaged[22]! ^= 1;
  writeFileSync(at("a"), damaged);
  writeFileSync(at("mine"), "mine");
  await expect(vault.exportTo(at("a"), at("mine"))).rejects.toThrow();
  expect(readFileSync(at("mine"), "utf8")).toBe("mine");
  await expect(vault.readBytes(at("a"))).rejects.toThrow();
  expect(readdirSync(folder).sort()).toEqual(["a", "mine", "tmp"]);
});

it("never mistakes a damaged file for a plain one", async () => {
  await vault.save(at("a"), hello);
  const file = readFileSync(at("a"));
  writeFileSync(at("a"), file.subarray(0, 20));
  await expect(vault.readBytes(at("a"))).rejects.toThrow();
  writeFileSync(at("a"), Buffer.concat([Buffer.from("X"), file.subarray(1)]));
  expect(await vault.readBytes(at("a"))).toEqual(hello);
});

it("encrypts a plain file of an earlier version once it is read", async () => {
  writeFileSync(at("old"), "hello");
  expect(await vault.readBytes(at("old"))).toEqual(hello);
  expect(await vault.readBytes(at("old"))).toEqual(hello);
  await expect.poll(() => isEncrypted(at("old"))).toBe(true);
  expect(await vault.readBytes(at("old"))).toEqual(hello);
});

it("encrypts the files that earlier versions left, and then refuses plain files", async () => {
  mkdirSync(at("mail/1"), { recursive: true });
  writeFileSync(at("mail/1/old"), "hello");
  writeFileSync(at("mail/1/half.0123abcd.part"), "");
  await vault.save(at("mail/new"), hello);
  await Promise.all([vault.readBytes(at("mail/1/old")), vault.encryptFolder(at("mail"))]);
  await vault.encryptFolder(at("nowhere"));
  vault.refuseUnencrypted();
  expect(readdirSync(at("mail/1")).sort()).toEqual(["half.0123abcd.part", "old"]);
  for (const name of ["mail/1/old", "mail/new"]) expect(await vault.readBytes(at(name))).toEqual(hello);

  writeFileSync(at("mail/1/old"), "a plain file that somebody put in its place");
  await expect(vault.readBytes(at("mail/1/old"))).rejects.toThrow();
  await expect(vault.exportTo(at("mail/1/old"), at("out"))).rejects.toThrow();
  await expect(vault.materialize("id", at("mail/1/old"), "a")).rejects.toThrow();
});

it("never replaces newer content while it encrypts a plain file", async () => {
  writeFileSync(at("queue"), Buffer.alloc(200_000, "old"));
  await vault.readBytes(at("queue"));
  await vault.save(at("queue"), hello);
  await expect.poll(() => readdirSync(folder).sort()).toEqual(["queue", "tmp"]);
  expect(await vault.readBytes(at("queue"))).toEqual(hello);
});

it("makes one read-only copy for other programs and removes it on quit or at the next start", async () => {
  await vault.save(at("a"), hello);
  const copies = await Promise.all(
    [1, 2].map(() => vault.materialize("id/1", at("a"), "../$(ใบเสนอราคา) 报价（5）.pdf")),
  );
  expect(new Set(copies)).toEqual(new Set([join(at("tmp"), "id_1", "_(ใบเสนอราคา) 报价（5）.pdf")]));
  expect(readFileSync(copies[0]!, "utf8")).toBe("hello");
  const [copy, copyFolder] = [copies[0]!, dirname(copies[0]!)].map((path) => statSync(path).mode & 0o777);
  expect([copy, copyFolder]).toEqual([0o400, 0o500]);
  expect(await vault.materialize("id2", at("a"), "..")).toBe(join(at("tmp"), "id2", "attachment"));
  vault.cleanup();
  expect(readdirSync(at("tmp"))).toEqual([]);
  await vault.materialize("id/1", at("a"), "b");
  openVault();
  expect(existsSync(join(at("tmp"), "id_1"))).toBe(false);
});
