import { setTimeout as sleep } from "node:timers/promises";
import { afterAll, beforeAll, beforeEach, describe, expect, it, type Mock, vi } from "vitest";
import type { Account } from "../../common/records/accounts";
import { MailDb } from "../mailDb";
import { FileSecretStore } from "../secrets/secretStore";
import { certInfo } from "./certificates";
import { mailCrypto } from "./mailCrypto";
import { signMessage as signPgp } from "./pgp";
import { encryptArmored } from "./pgpCrypto";
import { generateKeyPair, keyInfo } from "./pgpKeys";
import { SecurityService } from "./securityService";
import { signMessage } from "./smime";
import { alterLetter, sealedMail } from "./testing/alterLetter";
import { Partners } from "./testing/partners";

const partners = new Partners();
const encryptor = {
  available: () => true,
  encrypt: (text: string) => Buffer.from(text),
  decrypt: (bytes: Uint8Array) => Buffer.from(bytes).toString(),
};
const message = Buffer.from(
  "From: Alice <alice@example.org>\r\nSubject: Hi\r\nContent-Type: text/plain\r\n\r\nmeet me at noon\r\n",
);
const MAIL_CA = ["basicConstraints=critical,CA:TRUE", "keyUsage=critical,keyCertSign,cRLSign"];

let db: MailDb;
let changes: Mock<() => void>;
let service: SecurityService;

function account(id: string, emails: string[]): Account {
  return {
    id,
    provider: "imap",
    email: emails[0]!,
    displayName: id,
    authKind: "password",
    secretRef: `account:${id}`,
    identities: emails.map((email, index) => ({
      email,
      name: "",
      signatureHtml: "",
      isDefault: index === 0,
    })),
    tracking: { enabled: false, pixel: false, links: false, mdn: false, disclosure: false },
    trustedSenders: [],
    color: "#000000",
    position: 0,
    createdAt: "2026-01-01T00:00:00.000Z",
    lastSyncAt: null,
    lastSyncError: null,
  };
}

function pkcs12(name: string, password: string, ...options: string[]): string {
  const chain = ["-certfile", "ca.pem", "-passout", `pass:${password}`, "-out", `${name}.p12`];
  partners.openssl("pkcs12", "-export", "-in", `${name}.pem`, "-inkey", `${name}.key`, ...chain, ...options);
  return partners.path(`${name}.p12`);
}

const draft = (mode: "smime" | "pgp", sign: boolean, encrypt: boolean) => ({
  identityEmail: "Alice@example.org",
  secure: { mode, sign, encrypt },
});

const received = (raw: Uint8Array, fromEmail = "alice@example.org") =>
  service.unwrapHook.unwrap(raw, { fromEmail });

beforeAll(() => {
  partners.certificate("ca", { subject: "/CN=Mail Authority", extensions: MAIL_CA });
  const subject = "/CN=Alice Example/emailAddress=alice@example.org";
  partners.certificate("alice", { subject, extensions: ["extendedKeyUsage=emailProtection"], issuer: "ca" });
});

afterAll(() => partners.close());

beforeEach(() => {
  db = new MailDb(":memory:");
  db.upsertAccount(account("one", ["alice@example.org", "other@example.org"]));
  changes = vi.fn<() => void>();
  const secrets = new FileSecretStore(partners.path(`secrets-${Math.random()}`), encryptor);
  service = new SecurityService(db, secrets, changes, mailCrypto);
});

describe("with S/MIME", () => {
  it.each([
    { from: "today", options: [], password: "secret" },
    { from: "old programs", options: ["-legacy"], password: "รหัสผ่าน" },
    { from: "today, whose password is Thai", options: [], password: "รหัสผ่าน" },
  ])("imports a file of $from, signs and encrypts, and reads its own mail", async ({ options, password }) => {
    const path = pkcs12("alice", password, ...options);
    await expect(service.importPkcs12(path, "wrong", "alice@example.org")).rejects.toThrow(/^bad-password$/);
    await expect(service.importPkcs12(path, password, "other@example.org")).rejects.toThrow(
      "cert-email-mismatch:alice@example.org",
    );
    expect(db.listCertificates()).toEqual([]);

    await service.importPkcs12(path, password, "Alice@example.org");
    expect(changes).toHaveBeenCalledTimes(1);
    expect(db.listCertificates("ca")).toHaveLength(1);
    expect(db.getAccount("one")?.identities[0]?.smime).toMatchObject({
      signByDefault: true,
      encryptByDefault: false,
    });

    const sent = await service.protect(message, draft("smime", true, true), []);
    expect(sent.toString()).not.toContain("noon");
    const opened = await received(sent);
    expect(opened?.raw.toString()).toContain("meet me at noon");
    expect(opened?.security).toMatchObject({
      kind: "smime",
      signature: "valid",
      signer: { email: "alice@example.org", name: "Alice Example" },
      encrypted: true,
      decrypted: true,
      reason: null,
    });
  });

  const html = "Content-Type: text/html; charset=utf-8\r\n\r\n";
  const latin = Buffer.from("Content-Type: text/plain; charset=iso-8859-1\r\n\r\nGr\xfc\xdfe", "latin1");

  it.each([
    { letter: "with a link around its text", insert: ['<a x="', '" href="//e.x/?'], mayBeAltered: true },
    {
      letter: "with a link in short blocks",
      insert: ["<a x='", "'href='//", "e.x/"],
      cipher: "-des3",
      mayBeAltered: true,
    },
    { letter: "without its beginning", text: "\n\nhttp://e.x/The code is 7", mayBeAltered: true },
    {
      letter: "without its beginning, up to a part",
      text: "\nhttp://e.x/7\r\n--a\r\nContent-Type: a/b\r\n\r\n",
      mayBeAltered: true,
    },
    { letter: "made into a file", text: "Content-Type:a/bxt/html\r\n\r\nThe code is 7", mayBeAltered: true },
    { letter: "in Latin-1", text: latin, mayBeAltered: true },
    { letter: "in Latin-1, but signed", text: latin, isSigned: true, mayBeAltered: false },
    { letter: "in UTF-8", text: `${html}Grüße, สวัสดี 👋\t\x1b(B`, mayBeAltered: false },
  ])("tells whether a letter may have been changed on its way: $letter", async (one) => {
    const { text = `${html}The code is 7`, cipher = "-aes256", insert, isSigned, mayBeAltered } = one;
    await service.importPkcs12(pkcs12("alice", "secret"), "secret", "alice@example.org");
    partners.write("text", text);
    if (isSigned) {
      const signer = ["-signer", "alice.pem", "-inkey", "alice.key"];
      partners.openssl("cms", "-sign", "-binary", "-in", "text", ...signer, "-out", "signed");
    }
    const options = ["-binary", "-outform", "DER", cipher, "-recip", "alice.pem"];
    const sealed = partners.openssl("cms", "-encrypt", "-in", isSigned ? "signed" : "text", ...options);
    const der = insert ? alterLetter(sealed, { start: html, keptBlocks: 3, insert }) : sealed;
    const opened = await received(Buffer.from(sealedMail("From: alice@example.org\r\n", der)));
    expect(opened?.security).toMatchObject({ decrypted: true, mayBeAltered });
  });

  it("imports a certificate whose authority signs on a curve", async () => {
    const key = ["ec", "-pkeyopt", "ec_paramgen_curve:prime256v1"];
    partners.certificate("curve", { subject: "/CN=Curve Authority", extensions: MAIL_CA, key });
    const subject = "/CN=Alice/emailAddress=alice@example.org";
    const certPem = partners.certificate("on-curve", { subject, issuer: "curve" });
    const imported = await service.importPkcs12(pkcs12("on-curve", "secret"), "secret", "alice@example.org");
    expect(imported.fingerprint).toBe(certInfo(certPem).fingerprint);
  });

  it("still reads mail that was encrypted to the certificate before a renewal", async () => {
    await service.importPkcs12(pkcs12("alice", "secret"), "secret", "alice@example.org");
    const old = await service.protect(message, draft("smime", false, true), []);
    const subject = "/CN=Alice/emailAddress=alice@example.org";
    const renewed = certInfo(partners.certificate("renewed", { subject, issuer: "ca" }));
    await service.importPkcs12(pkcs12("renewed", "secret"), "secret", "alice@example.org");
    expect(db.getAccount("one")?.identities[0]?.smime?.fingerprint).toBe(renewed.fingerprint);
    expect((await received(old))?.security).toMatchObject({ decrypted: true });
  });

  it("signs and encrypts from both addresses that one certificate names", async () => {
    const both = ["alice@example.org", "other@example.org"];
    const names = both.map((email) => `email:${email}`).join();
    partners.certificate("both", {
      subject: "/CN=Alice",
      extensions: [`subjectAltName=${names}`],
      issuer: "ca",
    });
    const path = pkcs12("both", "secret");
    for (const email of both) await service.importPkcs12(path, "secret", email);
    for (const identityEmail of both) {
      const sent = await service.protect(message, { ...draft("smime", true, true), identityEmail }, both);
      expect((await received(sent, identityEmail))?.security).toMatchObject({
        signature: "valid",
        decrypted: true,
      });
    }
  });

  it("keeps signing when a bundle of authorities contains the user's own certificate", async () => {
    await service.importPkcs12(pkcs12("alice", "secret"), "secret", "alice@example.org");
    partners.write("bundle.pem", Buffer.concat([partners.read("ca.pem"), partners.read("alice.pem")]));
    expect(await service.importCa(partners.path("bundle.pem"))).toHaveLength(1);
    await expect(service.protect(message, draft("smime", true, false), [])).resolves.toBeDefined();
  });

  it("names the recipients that it can't encrypt to", async () => {
    await expect(service.protect(message, draft("smime", true, true), ["Bob@example.org"])).rejects.toThrow(
      /^smime-no-identity$/,
    );
    await expect(service.protect(message, draft("smime", false, true), ["Bob@example.org"])).rejects.toThrow(
      "smime-missing-certificates:bob@example.org,alice@example.org",
    );
  });

  it.each(["before", "after"])(
    "writes to somebody whose own authority was trusted %s their mail",
    async (when) => {
      const subject = "/CN=Carol/emailAddress=carol@example.org";
      const certPem = partners.certificate("carol", { subject });
      const keyPem = partners.read("carol.key").toString();
      const signed = await signMessage(message, { certPem, keyPem, chainPems: [] });
      if (when === "after") await received(signed, "carol@example.org");
      await service.importCa(partners.path("carol.pem"));
      expect((await received(signed, "carol@example.org"))?.security.signature).toBe("valid");
      expect((await service.keyring.smimeCertsFor(["carol@example.org"])).size).toBe(1);
    },
  );

  it("never lets a self-made certificate replace a verified one", async () => {
    const subject = "/CN=Bob/emailAddress=bob@example.org";
    const certPems = ["first", "second"].map((name) => partners.certificate(name, { subject }));
    const genuine = partners.certificate("bob", { subject, issuer: "ca" });
    const nameless = partners.certificate("nameless", { subject: "/CN=Bob", issuer: "ca" });
    await service.importCa(partners.path("ca.pem"));
    const bob = Buffer.from(message.toString().replaceAll(/alice/gi, "bob"));
    const encryptsTo = async () =>
      (await service.keyring.smimeCertsFor(["bob@example.org"])).get("bob@example.org");
    const arrives = async (name: string, certPem: string) => {
      const keyPem = partners.read(`${name}.key`).toString();
      await received(await signMessage(bob, { certPem, keyPem, chainPems: [] }), "bob@example.org");
      return certInfo((await encryptsTo())!).fingerprint;
    };
    const prints = [...certPems, genuine].map((pem) => certInfo(pem).fingerprint);
    expect(await arrives("first", certPems[0]!)).toBe(prints[0]);
    expect(await arrives("second", certPems[1]!)).toBe(prints[0]);
    expect(await arrives("nameless", nameless)).toBe(prints[0]);
    expect(await arrives("bob", genuine)).toBe(prints[2]);
    expect(await arrives("second", certPems[1]!)).toBe(prints[2]);
  });
});

it("quotes nothing around an encrypted block that came encrypted itself", async () => {
  await service.importPkcs12(pkcs12("alice", "secret"), "secret", "alice@example.org");
  const { publicArmored } = await service.generatePgp("alice@example.org", "Alice", null);
  const block = await encryptArmored(Buffer.from("inner"), [publicArmored], null);
  const letter = Buffer.from(`From: alice@example.org\r\nContent-Type: text/plain\r\n\r\nouter\r\n${block}`);
  const opened = await received(await service.protect(letter, draft("smime", false, true), []));
  expect(opened?.security).toMatchObject({ inline: true, surroundings: { before: "", after: "" } });
});

describe("with OpenPGP", () => {
  it("makes a key, signs and encrypts with it, and reads its own mail", async () => {
    const key = await service.generatePgp("alice@example.org", "Alice", "open sesame");
    expect(db.getAccount("one")?.identities[0]?.pgp?.fingerprint).toBe(key.fingerprint);
    const opened = await received(await service.protect(message, draft("pgp", true, true), []));
    expect(opened?.raw.toString()).toContain("meet me at noon");
    expect(opened?.security).toMatchObject({
      kind: "pgp",
      signature: "valid",
      encrypted: true,
      decrypted: true,
    });
    service.removePgp(key.fingerprint);
    expect(db.getAccount("one")?.identities[0]?.pgp).toBeNull();
    expect(service.exportPgp(key.fingerprint, true)).toBeNull();
  });

  it("imports all keys of an export, each signing as itself", async () => {
    partners.gpg("--quick-gen-key", "Alice <alice@example.org>", "ed25519", "sign", "never");
    partners.gpg("--quick-gen-key", "Other <other@example.org>", "ed25519", "sign", "never");
    await service.importPgp(partners.gpg("--export-secret-keys", "--armor").toString(), null);
    for (const email of ["alice@example.org", "other@example.org"]) {
      const signed = await service.protect(
        message,
        { ...draft("pgp", true, false), identityEmail: email },
        [],
      );
      const opened = await received(signed, email);
      expect(opened?.security).toMatchObject({ signature: "valid", signer: { email } });
    }
  });

  it("uses an imported key for each of the user's addresses that it names, unless one has a key already", async () => {
    const me = { ...account("two", ["a@example.org", "b@example.org", "c@example.org"]), position: 1 };
    db.upsertAccount(me);
    const earlier = await service.generatePgp("c@example.org", "C", null);
    partners.gpg("--quick-gen-key", "Me <a@example.org>", "ed25519", "sign", "never");
    for (const email of ["b", "c"])
      partners.gpg("--quick-add-uid", "a@example.org", `Me <${email}@example.org>`);
    const secret = partners.gpg("--export-secret-keys", "--armor", "a@example.org").toString();
    const [key] = await service.importPgp(secret, null);
    const bound = db.getAccount("two")!.identities.map(({ pgp }) => pgp?.fingerprint);
    expect(bound).toEqual([key!.fingerprint, key!.fingerprint, earlier.fingerprint]);
  });

  it("signs with a key whose later expiry came with its public half alone", async () => {
    partners.gpg("--quick-gen-key", "Alice <alice@example.org>", "ed25519", "sign", "seconds=1");
    const listed = partners.gpg("--with-colons", "--list-keys", "alice@example.org").toString();
    const fingerprint = [...listed.matchAll(/^fpr:+([0-9A-F]+)/gm)].at(-1)![1]!;
    await service.importPgp(partners.gpg("--export-secret-keys", "--armor", fingerprint).toString(), null);
    const sign = () => service.protect(message, draft("pgp", true, false), []);
    await vi.waitFor(() => expect(sign()).rejects.toThrow("pgp-no-identity"), 10_000);
    partners.gpg("--quick-set-expire", fingerprint, "1y");
    partners.gpg("--quick-add-key", fingerprint, "ed25519", "sign", "never");
    await service.importPgp(partners.gpg("--export", "--armor", fingerprint).toString(), null);
    expect((await received(await sign()))?.security.signature).toBe("valid");
  });

  it("names recipients whose only key can't encrypt", async () => {
    await service.generatePgp("alice@example.org", "Alice", null);
    partners.gpg("--quick-gen-key", "Dan <dan@example.org>", "ed25519", "sign", "never");
    await service.importPgp(partners.gpg("--export", "--armor", "dan@example.org").toString(), null);
    const { pgp } = await service.capabilities("alice@example.org", ["dan@example.org"]);
    expect(pgp.missing).toEqual(["dan@example.org"]);
    const sending = service.protect(message, draft("pgp", true, true), ["dan@example.org"]);
    await expect(sending).rejects.toThrow("pgp-missing-keys:dan@example.org");
  });

  it("takes a key from a mail's header for its sender alone, and trusts no signature by it", async () => {
    const mallory = await generateKeyPair({ name: "M", email: "mallory@example.org", passphrase: null });
    partners.write("mallory.asc", mallory.privateArmored);
    partners.gpg("--import", "mallory.asc");
    partners.gpg("--quick-add-uid", mallory.info.fingerprint, "Bob <bob@example.org>");
    const keydata = partners.gpg("--export", "mallory@example.org").toString("base64");
    const raw = Buffer.from(`Autocrypt: addr=mallory@example.org; keydata=${keydata}\r\n${message}`);
    expect(await service.unwrapHook.unwrap(raw, { fromEmail: null })).toBeNull();
    expect(db.listPgpKeys()).toEqual([]);
    expect(await received(raw, "mallory@example.org")).toBeNull();
    const found = await service.keyring.pgpPublicKeysFor(["bob@example.org", "mallory@example.org"]);
    expect([...found.keys()]).toEqual(["mallory@example.org"]);

    const sender = { privateArmored: mallory.privateArmored, passphrase: null };
    const signed = await signPgp(message, sender);
    const opened = await received(signed, "mallory@example.org");
    expect(opened?.security).toMatchObject({ signature: "unknown-signer", reason: "no-public-key" });
  });

  it("encrypts to an imported key once its owner is confirmed", async () => {
    const [first, second] = await Promise.all(
      ["A", "B"].map((name) => generateKeyPair({ name, email: "bob@example.org", passphrase: null })),
    );
    const encryptsTo = async () => {
      const found = await service.keyring.pgpPublicKeysFor(["Bob@example.org"]);
      return (await keyInfo(found.get("bob@example.org")![0]!)).fingerprint;
    };
    const undecided = async (armored: string) => (await service.importPgp(armored, null))[0]?.undecided;
    expect(await undecided(first!.publicArmored)).toEqual([]);
    // The key that was imported later counts, even if only by a moment.
    await sleep(2);
    expect(await undecided(second!.publicArmored)).toEqual(["bob@example.org"]);
    expect(await encryptsTo()).toBe(first!.info.fingerprint);
    // Trusting a key doesn't establish its owner either.
    const trusted = await service.setPgpTrust(second!.info.fingerprint, "trusted");
    expect(trusted?.undecided).toEqual(["bob@example.org"]);
    await service.confirmPgpAddresses(second!.info.fingerprint, ["bob@example.org", "eve@example.org"]);
    expect(await encryptsTo()).toBe(second!.info.fingerprint);
    const { pgp } = await service.capabilities("alice@example.org", ["bob@example.org", "Eve@example.org"]);
    expect(pgp).toEqual({ identity: false, ready: false, missing: ["eve@example.org"] });
  });
});

it("leaves ordinary mail alone", async () => {
  expect(await received(message)).toBeNull();
});
