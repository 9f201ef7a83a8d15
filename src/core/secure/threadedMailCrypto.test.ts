import { mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { join } from "node:path";
import { build } from "vite";
import { afterAll, beforeAll, expect, it } from "vitest";
import { generateKeyPair } from "./pgpKeys";
import { threadedMailCrypto } from "./threadedMailCrypto";

const cache = join(import.meta.dirname, "..", "..", "..", ".cache");
let folder: string;

beforeAll(async () => {
  mkdirSync(cache, { recursive: true });
  folder = mkdtempSync(join(cache, "thread-"));
  await build({
    configFile: false,
    logLevel: "error",
    publicDir: false,
    build: {
      ssr: join(import.meta.dirname, "mailCryptoThread.ts"),
      outDir: folder,
      rollupOptions: { output: { entryFileNames: "thread.mjs" } },
    },
  });
}, 60_000);

afterAll(() => rmSync(folder, { recursive: true, force: true }));

it("does the same work without holding this thread", async () => {
  const crypto = threadedMailCrypto(join(folder, "thread.mjs"));
  const { privateArmored, publicArmored } = await generateKeyPair({
    name: "A",
    email: "a@b.c",
    passphrase: null,
  });
  const signer = { privateArmored, passphrase: null };
  const raw = Buffer.concat([Buffer.from("From: a@b.c\r\n\r\n"), Buffer.alloc(10_000_000, "text\r\n")]);
  await expect(crypto.encryptPgp(Buffer.from("\r\n"), [], null)).rejects.toThrow("no-recipient-keys");

  const started = performance.now();
  let longest = 0;
  let last = started;
  const pulse = setInterval(() => {
    longest = Math.max(longest, performance.now() - last);
    last = performance.now();
  }, 1);
  const secret = await crypto.encryptPgp(raw, [publicArmored], signer);
  const options = { keys: [signer], publicKeys: [publicArmored], fromEmail: null };
  const opened = await crypto.unwrapPgp(secret, options);
  clearInterval(pulse);
  expect(opened).toMatchObject({ encrypted: true, error: null, signature: { state: "valid" } });
  expect(longest).toBeLessThan((performance.now() - started) / 3);
}, 30_000);
