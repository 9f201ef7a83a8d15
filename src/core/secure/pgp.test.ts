/*
 * Exchanges OpenPGP mail with GnuPG in both directions, so that the code isn't only tested against
 * itself. One GnuPG keyring and one working directory serve the whole run: Alice's key pair is
 * generated here and only its public half is imported there, while Bob's pair lives there and only
 * its public half comes back. Tests write input files, run GnuPG on them and pass the resulting
 * mail to `unwrapPgp`, or go the other way. Because the keyring is shared, a key that one test
 * adds is visible to those after it.
 */
import { randomBytes } from "node:crypto";
import {
  armor,
  config,
  createMessage,
  encryptSessionKey,
  enums,
  readKey,
  SymmetricallyEncryptedDataPacket,
} from "openpgp";
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import { MB } from "../../common/messageSize";
import { encryptMessage, signMessage, unwrapPgp } from "./pgp";
import { armorKeyFile, generateKeyPair, readKeys } from "./pgpKeys";
import { Partners } from "./testing/partners";

const partners = new Partners();
const message = Buffer.from(
  "From: Alice <alice@example.org>\r\nSubject: Hi\r\nContent-Type: text/plain; charset=utf-8\r\n\r\nGrüße, all of you\r\n",
);
const theirs = { public: "" };
let ours: Awaited<ReturnType<typeof generateKeyPair>>;
/**
 * A function, because `ours` has no value until `beforeAll` has run, whereas the `describe` bodies
 * run earlier, while the tests are collected.
 */
const key = () => ({ privateArmored: ours.privateArmored, passphrase: "open sesame" });

beforeAll(async () => {
  ours = await generateKeyPair({ name: "Alice", email: "alice@example.org", passphrase: "open sesame" });
  partners.write("alice.asc", ours.publicArmored);
  partners.gpg("--import", "alice.asc");
  partners.gpg("--quick-gen-key", "Bob <bob@example.org>", "rsa2048", "sign,encr", "never");
  theirs.public = partners.gpg("--export", "--armor", "bob@example.org").toString();
});

afterAll(() => partners.close());

describe("our mail in their program", () => {
  it("shows a good signature made with the hash that the header names", async () => {
    // Latin-1 maps each byte to one character and back, so the signed bytes reach GnuPG unchanged
    // even though the text has umlauts. Decoding as UTF-8 would risk altering them.
    const signed = (await signMessage(message, key())).toString("latin1");
    const [, hash] = /micalg=pgp-(\w+);/.exec(signed) ?? [];
    const [, boundary] = /boundary="([^"]+)"/.exec(signed) ?? [];
    // The line break before a boundary belongs to the boundary, not to the signed content. The
    // pattern consumes it, otherwise GnuPG would check two bytes too many and report a bad
    // signature.
    const [, content, signature] = signed.split(new RegExp(`\r\n--${boundary}(?:--)?\r\n`));
    partners.write("content", Buffer.from(content!, "latin1"));
    partners.write("signature.asc", signature!.slice(signature!.indexOf("-----BEGIN")));
    const status = partners.gpg("--status-fd", "1", "--verify", "signature.asc", "content").toString();
    expect(status).toContain("GOODSIG");
    expect(hash).toBe("sha256");
    // The 8 stands in the field for the hash algorithm and is OpenPGP's number for SHA-256. So the
    // signature really uses what `micalg` announces.
    expect(status).toMatch(/VALIDSIG \w+ \S+ \d+ \d+ \d+ \d+ \d+ 8 /);
  });

  it("decrypts", async () => {
    const secret = await encryptMessage(message, [theirs.public], key());
    partners.write("secret.asc", /-----BEGIN.*-----END PGP MESSAGE-----/s.exec(secret.toString())![0]);
    // The status goes to a file of its own because standard output carries the decrypted text.
    const text = partners.gpg("--status-file", partners.path("status"), "--decrypt", "secret.asc").toString();
    expect(text).toContain("Grüße, all of you");
    expect(partners.read("status").toString()).toContain("GOODSIG");
  });
});

describe("their mail here", () => {
  const from = (address: string) => ({ keys: [key()], publicKeys: [theirs.public], fromEmail: address });
  // Takes everything after the first blank line and decodes it from Base64, then as UTF-8. It
  // therefore only suits results whose body is encoded that way.
  const textOf = (raw: Uint8Array) =>
    Buffer.from(/\r\n\r\n(.*)$/s.exec(Buffer.from(raw).toString())![1]!, "base64").toString();

  it("opens, with the signature inside", async () => {
    partners.write("inner.txt", "Content-Type: text/plain\r\n\r\nfor your eyes");
    const armored = partners.gpg(
      "--armor",
      "-u",
      "bob",
      "-r",
      "alice@example.org",
      "-o",
      "-",
      "--sign",
      "--encrypt",
      "inner.txt",
    );
    const raw = [
      "From: bob@example.org",
      'Content-Type: multipart/encrypted; protocol="application/pgp-encrypted"; boundary=b',
      "",
      "--b",
      "Content-Type: application/pgp-encrypted",
      "",
      "Version: 1",
      "--b",
      "Content-Type: application/octet-stream",
      "",
      `${armored}`,
      "--b--",
    ].join("\r\n");
    const result = await unwrapPgp(Buffer.from(raw), from("bob@example.org"));
    expect(result).toMatchObject({ encrypted: true, error: null, signature: { state: "valid" } });
    expect(Buffer.from(result!.raw).toString()).toContain("for your eyes");
  });

  it("has a signature that covers every byte and the sender’s address", async () => {
    const content = "Content-Type: text/plain\r\n\r\nten euros";
    partners.write("content", content);
    // Bob's clock is a little fast.
    const soon = ["--faked-system-time", String(Math.floor(Date.now() / 1000) + 300)];
    const options = [...soon, "--armor", "-u", "bob", "-o", "-"];
    const signature = partners.gpg(...options, "--detach-sign", "content").toString();
    const type = 'Content-Type: multipart/signed; protocol="application/pgp-signature"; boundary=b';
    const part = `--b\r\nContent-Type: application/pgp-signature\r\n\r\n${signature}\r\n--b--`;
    const raw = `From: bob@example.org\r\n${type}\r\n\r\n--b\r\n${content}\r\n${part}`;
    // Only the sender's address or the known keys vary between these calls, apart from the one
    // changed word. An altered text and a foreign sender are both invalid, but a missing public
    // key only makes the signer unknown, since nothing could be checked.
    const verdict = async (text: string, keys = from("bob@example.org")) =>
      (await unwrapPgp(Buffer.from(text), keys))!.signature;
    expect(await verdict(raw)).toMatchObject({
      state: "valid",
      signer: { name: "Bob", email: "bob@example.org" },
    });
    expect(await verdict(raw.replace("ten euros", "two euros"))).toMatchObject({ state: "invalid" });
    expect(await verdict(raw, from("eve@example.org"))).toMatchObject({
      state: "invalid",
      reason: "from-mismatch",
    });
    expect(await verdict(raw, { ...from("bob@example.org"), publicKeys: [] })).toMatchObject({
      state: "unknown-signer",
      reason: "no-public-key",
    });
  });

  it("never continues a link that somebody put above it", async () => {
    partners.write("text", "secret");
    const block = partners.gpg("--armor", "-r", "alice@example.org", "-o", "-", "--encrypt", "text");
    // In this charset, the line end between them is a letter.
    const head = Buffer.from("From: eve@example.org\r\nContent-Type: text/plain; charset=utf-16le\r\n\r\n");
    // The link is UTF-16 but the line end is the two single bytes 0D 0A, which read as one UTF-16
    // character. Decoded as a whole, the body would have no line break there, and the decrypted
    // text would become part of the address.
    const link = Buffer.concat([Buffer.from("http://eve.example/?", "utf16le"), Buffer.from("\r\n")]);
    const result = await unwrapPgp(Buffer.concat([head, link, block]), from("eve@example.org"));
    expect(textOf(result!.raw)).toMatch(/eve\.example\/\?\S*\nsecret/);
  });

  it("has no valid signature by a key that somebody else claimed", async () => {
    const mallory = await generateKeyPair({ name: "M", email: "mallory@example.org", passphrase: null });
    const [claimed, named] = await Promise.all(
      [ours.publicArmored, mallory.publicArmored].map((armoredKey) => readKey({ armoredKey })),
    );
    // Mallory's user id is copied into Alice's key along with its certification, which Mallory's
    // key made and not Alice's. Alice's signature then verifies, but the key must not count for
    // Mallory's address.
    claimed!.users.push(...named!.users);
    const options = { ...from("mallory@example.org"), publicKeys: [claimed!.armor()] };
    const result = await unwrapPgp(await signMessage(message, key()), options);
    expect(result!.signature).toMatchObject({ state: "invalid", reason: "from-mismatch" });
  });

  it("doesn't open unless it is protected from changes", async () => {
    const sessionKey = { data: randomBytes(32), algorithm: "aes256" as const };
    const encryptionKeys = await readKey({ armoredKey: ours.publicArmored });
    const keyPacket = await encryptSessionKey({ ...sessionKey, encryptionKeys, format: "binary" });
    // This older packet type carries no integrity check, unlike the one that current programs
    // write. It is built by hand, with a session key that Alice can decrypt, so that the missing
    // protection is the only reason to refuse it.
    const packet = new SymmetricallyEncryptedDataPacket();
    Object.assign(packet, { packets: (await createMessage({ text: "changed" })).packets });
    // @ts-expect-error The toolkit's types hide this method.
    await packet.encrypt(enums.symmetric.aes256, sessionKey.data, config);
    const bytes = Buffer.from(packet.write());
    // 0xc9 is the header byte for packet type 9 in the newer format. A single length byte is valid
    // only below 192, which this short text stays under.
    const packets = Buffer.concat([keyPacket, Buffer.from([0xc9, bytes.length]), bytes]);
    const raw = Buffer.from(`From: bob@example.org\r\n\r\n${armor(enums.armor.message, packets)}`);
    expect(await unwrapPgp(raw, from("bob@example.org"))).toMatchObject({
      encrypted: true,
      error: expect.stringContaining("not authenticated"),
    });
  });

  it.each([
    { charset: "utf-8", text: "Grüße" },
    { charset: "iso-8859-1", text: "Grüße" },
  ])("opens inside a plain-text body in $charset", async ({ charset, text }) => {
    const bytes = Buffer.from(text, charset === "utf-8" ? "utf8" : "latin1");
    // Clear-signing escapes a line that starts with a dash, so "- done" travels as "- - done". The
    // result has to show it without the escape.
    partners.write("text", Buffer.concat([bytes, Buffer.from("\n- done\n")]));
    const block = partners.gpg("-u", "bob", "-o", "-", "--clear-sign", "text");
    const head = Buffer.from(`From: bob@example.org\r\nContent-Type: text/plain; charset=${charset}\r\n\r\n`);

    const whole = await unwrapPgp(Buffer.concat([head, block]), from("bob@example.org"));
    expect(whole).toMatchObject({ inline: true, signature: { state: "valid" } });
    expect(textOf(whole!.raw).trim()).toBe(`${text}\n- done`);

    // The same signed block now follows a line that nobody signed. The signature over the block
    // still matches, but a reader couldn't tell the two parts apart, so the mail as a whole must
    // not count as signed.
    const part = await unwrapPgp(
      Buffer.concat([head, bytes, Buffer.from("\r\n"), block]),
      from("bob@example.org"),
    );
    expect(part!.signature).toMatchObject({ state: "invalid", reason: "partly-signed" });
    expect(textOf(part!.raw)).toMatch(new RegExp(`^${text}\r\n${text}`));
  });
});

it("leaves mail alone that only quotes or mentions armour, and checks what really is signed", async () => {
  partners.write(
    "text",
    "> -----BEGIN PGP SIGNED MESSAGE-----\n> my promise\n> -----END PGP SIGNATURE-----\nI agree\n",
  );
  const signed = partners.gpg("-u", "bob", "-o", "-", "--clear-sign", "text").toString();
  const open = (body: string) =>
    unwrapPgp(Buffer.from(`From: bob@example.org\r\n\r\n${body}`), {
      keys: [],
      publicKeys: [theirs.public],
      fromEmail: "bob@example.org",
    });
  // Puts "> " before each line that isn't empty, as a reply does. The armour no longer starts its
  // line, so the mail counts as ordinary text and the result is null.
  expect(await open(signed.replace(/^(?=.)/gm, "> "))).toBeNull();
  expect(await open("Look for the line -----BEGIN PGP MESSAGE----- in it.")).toBeNull();
  expect(await open(signed)).toMatchObject({ signature: { state: "valid" } });
});

it("refuses a small message that unpacks to a huge one, but no long list", async () => {
  const open = async (content: string | Buffer) => {
    partners.write("content", content);
    const options = ["--armor", "-r", "alice@example.org", "--compress-algo", "zip", "-o", "-"];
    const armored = partners.gpg(...options, "--encrypt", "content");
    const raw = Buffer.from(`From: bob@example.org\r\n\r\n${armored}`);
    return unwrapPgp(raw, { keys: [key()], publicKeys: [], fromEmail: null });
  };
  expect((await open(Buffer.alloc(3 * MB)))?.error).toMatch(/size exceeded/i);
  // These rows come to about 5 million bytes, more than the zeros above, yet they must open. Size
  // alone therefore can't decide; zeros shrink far more than varied rows.
  const list = Array.from(
    { length: 100_000 },
    (_, row) => `${row};Lamp with a green shade;in stock;EUR 49.90`,
  );
  expect(await open(list.join("\r\n"))).toMatchObject({ encrypted: true, error: null });
});

it("reads every key of an export, each with its own secret", async () => {
  partners.gpg("--quick-gen-key", "Carol <carol@example.org>", "ed25519", "sign", "never");
  // The first export is binary and the second already armoured, so `armorKeyFile` has to cope with
  // both.
  const text = [["--export"], ["--export-secret-keys", "--armor"]]
    .map((options) => armorKeyFile(partners.gpg(...options)))
    .join("\n");
  const read = await readKeys(text);
  // Alice, Bob and Carol have public keys in the keyring, but only Bob and Carol have secret ones
  // there.
  expect(read.filter(({ info }) => !info.isPrivate)).toHaveLength(3);
  const secrets = read.flatMap(({ info, privateArmored }) =>
    privateArmored ? [{ info, privateArmored }] : [],
  );
  expect(secrets.map(({ info }) => info.userIds[0]?.name).sort()).toEqual(["Bob", "Carol"]);
  for (const { info, privateArmored } of secrets) {
    // Reading each secret again shows that it holds its own key and not, for example, the first
    // one of the block for everybody.
    const [own] = await readKeys(privateArmored);
    expect(own?.info.fingerprint).toBe(info.fingerprint);
  }
});
