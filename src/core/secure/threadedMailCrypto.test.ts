import { join } from "node:path";
import { afterAll, beforeAll, expect, it } from "vitest";
import { buildThread, longestHold } from "../../../test/fixtures/builtThread";
import { generateKeyPair } from "./pgpKeys";
import { threadedMailCrypto } from "./threadedMailCrypto";

let thread: Awaited<ReturnType<typeof buildThread>>;

beforeAll(async () => {
  thread = await buildThread(join(import.meta.dirname, "mailCryptoThread.ts"));
});

afterAll(() => thread.remove());

it("does the same work without blocking this thread", async () => {
  const crypto = threadedMailCrypto(thread.script);
  const { privateArmored, publicArmored } = await generateKeyPair({
    name: "A",
    email: "a@b.c",
    passphrase: null,
  });
  const signer = { privateArmored, passphrase: null };
  const raw = Buffer.concat([Buffer.from("From: a@b.c\r\n\r\n"), Buffer.alloc(10_000_000, "text\r\n")]);
  const refused = crypto.encryptPgp(Buffer.from("\r\n"), [], null);
  await expect(refused).rejects.toMatchObject({ message: "no-recipient-keys", code: "no-recipient-keys" });

  const { result, share } = await longestHold(async () => {
    const secret = await crypto.encryptPgp(raw, [publicArmored], signer);
    return crypto.unwrapPgp(secret, { keys: [signer], publicKeys: [publicArmored], fromEmail: null });
  });
  expect(result).toMatchObject({ encrypted: true, error: null, signature: { state: "valid" } });
  expect(share).toBeLessThan(1 / 3);
});
