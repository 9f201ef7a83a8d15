import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, it } from "vitest";
import { engineWithMail } from "../../../test/fixtures/engineWithMail";
import { ComposeFiles } from "../../engine/letters/composeFiles";
import { readComposeFile } from "./composeFile";

const folder = mkdtempSync(join(tmpdir(), "compose-"));
const program = engineWithMail();
afterAll(async () => {
  await program.close();
  rmSync(folder, { recursive: true });
});

const put = (name: string) => {
  const path = join(folder, name);
  writeFileSync(path, "0123456789");
  return path;
};

const read = async (path: string, offset?: number, length?: number) => {
  const range = offset === undefined ? undefined : { offset, length: length! };
  return Buffer.from(await readComposeFile(program.context, path, range), "base64").toString();
};

it("reads a draft's attachment, whole or in part, and no other file", async () => {
  const files = new ComposeFiles(program.context);
  const kept = await files.saveEncrypted("kept.txt", Buffer.from("0123456789"));
  const [attached, secret] = [put("attached.txt"), put("secret.txt")];
  const draft = program.engine.compose.newDraft("me");
  const attachments = [{ filename: "a", mimeType: "a/b", path: attached }];
  program.store.saveDraft({ ...draft, attachments });
  for (const path of [attached, kept]) {
    expect(await read(path)).toBe("0123456789");
    expect(await read(path, 4, 2)).toBe("45");
    expect(await read(path, -5, 3)).toBe("012");
    expect(await read(path, 20, 5)).toBe("");
  }
  for (const path of [secret, join(files.folder, "..", "mail.db"), files.folder, "/etc/passwd"]) {
    await expect(read(path)).rejects.toThrow("not-a-file");
  }
});
