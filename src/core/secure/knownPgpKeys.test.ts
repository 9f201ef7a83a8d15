import { readKey } from "openpgp";
import { afterAll, beforeAll, beforeEach, describe, expect, it } from "vitest";
import { anAccount } from "../../../test/fixtures/records";
import { MailDb } from "../mailDb";
import { toPgpKey } from "./keyRecords";
import { KnownPgpKeys } from "./knownPgpKeys";
import { mailCrypto } from "./mailCrypto";
import { encryptMessage } from "./pgp";
import { generateKeyPair, keyInfo, type PgpKeyInfo } from "./pgpKeys";
import { Partners } from "./testing/partners";

const BOB = "bob@example.org";
const MALLORY = "mallory@example.org";
const partners = new Partners();
let db: MailDb;
let keys: KnownPgpKeys;
let bob: PgpKeyInfo;
/** Mallory's own key, to which he added Bob's address. */
let mallory: PgpKeyInfo;

const named = async (name: string, email: string) =>
  (await generateKeyPair({ name, email, passphrase: null })).info;
const best = (email: string) => keys.encryptionKeysFor(email)[0]?.fingerprint;
const lookedUp = (email: string) => ({ trust: "lookup", source: "wkd", emails: [email] }) as const;
const exported = (name: string) => keyInfo(partners.gpg("--export", name));

beforeAll(async () => {
  bob = await named("Bob", BOB);
  partners.gpg("--quick-gen-key", `A <${MALLORY}>`, "ed25519", "sign", "never");
  partners.gpg("--quick-add-uid", MALLORY, `Bob <${BOB}>`);
  mallory = await exported(MALLORY);
});

afterAll(() => partners.close());

beforeEach(() => {
  db = new MailDb(":memory:");
  db.upsertAccount(anAccount("me"));
  keys = new KnownPgpKeys(db, mailCrypto);
});

describe("a key that only a mail claims", () => {
  it.each([
    { known: "claimed earlier", keep: () => keys.storeReceivedKey(bob, BOB) },
    { known: "looked up", keep: () => keys.storeConfirmedKey(bob, lookedUp(BOB)) },
  ])("never replaces one that was $known", async ({ keep }) => {
    // His key was stored earlier, and its name sorts first.
    await keys.storeReceivedKey(mallory, MALLORY);
    await keep();
    await keys.storeReceivedKey(mallory, BOB);
    await keys.storeReceivedKey(await named("A", BOB), BOB);
    expect([best(BOB), best(MALLORY)]).toEqual([bob.fingerprint, mallory.fingerprint]);
    db.upsertPgpKey({ ...db.getPgpKey(bob.fingerprint)!, expires: "2020-01-01T00:00:00.000Z" });
    await keys.storeReceivedKey(await named("A", BOB), BOB);
    expect(best(BOB)).toBeUndefined();
  });

  it("waits for the user's decision when the address already has one", async () => {
    await keys.storeReceivedKey(mallory, BOB);
    expect(await keys.storeReceivedKey(bob, BOB)).toBe(true);
    expect(db.getPgpKey(bob.fingerprint)).toMatchObject({ trust: "unverified", name: `Bob <${BOB}>` });
    expect(keys.encryptionKeysFor(BOB)).toHaveLength(1);
    await keys.storeConfirmedKey(bob, { trust: "trusted", source: "import", emails: [BOB] });
    expect(keys.encryptionKeysFor(BOB)).toMatchObject([{ fingerprint: bob.fingerprint, name: "Bob" }]);
  });

  it("gives way to one that the user confirmed, and is never used for the user's own address", async () => {
    await keys.storeReceivedKey(mallory, BOB);
    await keys.storeConfirmedKey(bob, lookedUp(BOB));
    expect(keys.encryptionKeysFor(BOB)).toHaveLength(1);
    expect(best(BOB)).toBe(bob.fingerprint);
    await keys.storeReceivedKey(await named("Me", "me@example.org"), "me@example.org");
    expect(db.listPgpKeys()).toHaveLength(2);
  });
});

it("prefers a key that only a mail claims to one that the user doubts", async () => {
  for (const [name, trust] of [
    ["A", "unverified"],
    ["B", "autocrypt"],
  ] as const) {
    const info = await named(name, BOB);
    db.upsertPgpKey(toPgpKey(info, { hasPrivate: false, trust, source: "autocrypt" }));
  }
  expect(keys.encryptionKeysFor(BOB).map(({ name }) => name)).toEqual(["B", "A"]);
});

it("confirms a key for the looked-up address, whatever else it names or was claimed to be", async () => {
  await keys.storeReceivedKey(mallory, BOB);
  await keys.storeConfirmedKey(mallory, lookedUp(MALLORY));
  expect([best(MALLORY), best(BOB)]).toEqual([mallory.fingerprint, undefined]);
  await keys.storeReceivedKey(mallory, BOB);
  expect(keys.confirmedKeysFor(BOB)).toEqual([]);
  // Looking it up again doesn't downgrade a key that was imported as trusted.
  await keys.storeConfirmedKey(bob, { trust: "trusted", source: "import", emails: [BOB] });
  expect(await keys.storeConfirmedKey(bob, lookedUp("b@example.net"))).toMatchObject({
    trust: "trusted",
    emails: [BOB, "b@example.net"],
  });
});

it("asks who owns an imported key that names several addresses, and uses it for none until then", async () => {
  expect(keys.unconfirmedAddresses(mallory)).toEqual([MALLORY, BOB]);
  const imported = { trust: "trusted", source: "import" } as const;
  await keys.storeConfirmedKey(mallory, { ...imported, emails: [] });
  expect([best(MALLORY), best(BOB)]).toEqual([undefined, undefined]);
  await keys.storeConfirmedKey(mallory, { ...imported, emails: [MALLORY] });
  expect([best(MALLORY), best(BOB)]).toEqual([mallory.fingerprint, undefined]);
  expect(keys.unconfirmedAddresses(mallory)).toEqual([BOB]);
});

it("keeps a revoked key revoked when an older copy turns up", async () => {
  partners.gpg("--quick-gen-key", "Carol <carol@example.org>", "rsa2048", "sign,encr", "never");
  const before = await exported("carol");
  await keys.storeConfirmedKey(before, lookedUp("carol@example.org"));
  expect(best("carol@example.org")).toBe(before.fingerprint);
  const path = `openpgp-revocs.d/${before.fingerprint.toUpperCase()}.rev`;
  partners.write("revoked.asc", partners.read(path).toString().replace(":-----BEGIN", "-----BEGIN"));
  partners.gpg("--import", "revoked.asc");
  await keys.storeReceivedKey(await exported("carol"), "carol@example.org");
  expect(best("carol@example.org")).toBeUndefined();

  await keys.storeReceivedKey(before, "carol@example.org");
  await keys.storeConfirmedKey(before, lookedUp("carol@example.org"));
  expect(best("carol@example.org")).toBeUndefined();
  const { publicArmored } = db.getPgpKey(before.fingerprint)!;
  await expect(encryptMessage(Buffer.from("\r\n"), [publicArmored], null)).rejects.toThrow("revoked");
});

it("ignores anything in a copy that the key's owner didn't sign", async () => {
  await keys.storeConfirmedKey(bob, lookedUp(BOB));
  const copy = await readKey({ armoredKey: bob.publicArmored });
  const [binding] = copy.subkeys[0]!.bindingSignatures as unknown as { signatureData: Uint8Array }[];
  // A binding that claims to be newer, so that the toolkit would prefer it.
  const time = Buffer.from(binding!.signatureData).indexOf(Buffer.from([5, 0x82])) + 2;
  binding!.signatureData[time + 3]! += 1;
  copy.users.push((await readKey({ armoredKey: mallory.publicArmored })).users[0]!.clone());
  await keys.storeReceivedKey(await keyInfo(copy.armor()), BOB);
  const { publicArmored } = db.getPgpKey(bob.fingerprint)!;
  expect((await keyInfo(publicArmored)).userIds).toEqual(bob.userIds);
  await expect(encryptMessage(Buffer.from("\r\n"), [publicArmored], null)).resolves.toBeDefined();
});
