/*
 * Signs, verifies, encrypts and decrypts with OpenPGP.js and turns the outcome of a signature
 * check into a PgpVerification. Secret keys pass through unlockKey before use. On the checking
 * side, the signer's key is looked up by key id, the signature is verified, and only then does
 * verdictOnSigner compare the key's certified user ids with the sender's address; its verdict
 * means nothing unless the signature was checked before. Encryption and decryption throw when no
 * usable key is left, whereas signature problems are returned as values.
 */
import {
  config,
  createMessage,
  decrypt,
  encrypt,
  enums,
  type Key,
  PacketList,
  type PrivateKey,
  readKeys,
  readMessage,
  readSignature,
  Signature,
  SignaturePacket,
  verify,
} from "openpgp";
import { Refusal } from "../../common/codedError";
import { MB } from "../../common/messageSize";
import type { PgpUserId } from "../../common/records/security";
import { DAY_MS } from "../../common/time";
import { certifiedUserIdsOf, type PgpSecretKey, unlockKey } from "./pgpKeys";

export interface PgpVerification {
  /**
   * "invalid" also covers a signature that verified but whose key names another address; `reason`
   * tells the cases apart.
   */
  state: "valid" | "invalid" | "unknown-signer";
  /** The signing key's fingerprint, or its short id when the key is not available. */
  fingerprint: string | null;
  signer: PgpUserId | null;
  reason: string | null;
  /**
   * Filled in by verifyDetached; the verdicts for encrypted and inline signed messages leave it
   * null.
   */
  signedAt: string | null;
}

/** A few hundred bytes can expand to gigabytes. Text shrinks to a tenth, and no legitimate mail is over 100 MB. */
const unpackedBytesMax = (packedBytes: number) => Math.min(MB + 100 * packedBytes, 100 * MB);

/** Curves whose signatures demand a longer hash than SHA-256. */
const LONG_HASHES: Record<string, "sha384" | "sha512"> = {
  nistP384: "sha384",
  brainpoolP384r1: "sha384",
  nistP521: "sha512",
  brainpoolP512r1: "sha512",
  ed448: "sha512",
};

/** The moment to judge signatures by: a sender's clock may run ahead of ours. */
export function verificationDate(): Date {
  return new Date(Date.now() + DAY_MS);
}

/** The hash is named in the message's header, so it is chosen here and not by the toolkit. */
export async function signDetachedArmored(
  content: Uint8Array,
  signer: PgpSecretKey,
): Promise<{ armored: string; micalg: string }> {
  const key = await (await unlockKey(signer)).getSigningKey();
  const { curve, algorithm } = key.getAlgorithmInfo();
  // Keys without a named curve are looked up by algorithm. A nistP384 key gives sha384 and the
  // micalg "pgp-sha384"; an RSA key has no entry and gets sha256.
  const hash = LONG_HASHES[curve ?? algorithm] ?? "sha256";
  const [literal] = (await createMessage({ binary: content })).packets;
  const packet = new SignaturePacket();
  packet.signatureType = enums.signature.binary;
  packet.publicKeyAlgorithm = enums.publicKey[algorithm];
  packet.hashAlgorithm = enums.hash[hash];
  // The toolkit's types leave out the last argument, which it needs.
  const sign = packet.sign as (...args: unknown[]) => Promise<void>;
  // The method was taken off the packet, so `call` has to supply the packet as `this`. The `true`
  // marks the signature as detached.
  await sign.call(packet, key.keyPacket, literal, new Date(), true, config);
  const packets = new PacketList<SignaturePacket>();
  packets.push(packet);
  return { armored: new Signature(packets).armor(), micalg: `pgp-${hash}` };
}

/** Never fails: every problem becomes a verdict. */
export async function verifyDetached(
  content: Uint8Array,
  armoredSignature: string,
  publicKeysArmored: string[],
  fromEmail: string | null,
): Promise<PgpVerification> {
  const signature = await readSignature({ armoredSignature }).catch(() => null);
  if (!signature) return invalidPgpSignature("malformed-signature");
  const issuer = signature.getSigningKeyIDs()[0]?.toHex() ?? null;
  const keys = await readAllKeys(publicKeysArmored);
  // A signature that names no issuer is tried against every key that could be read.
  const candidates = issuer ? keys.filter((key) => hasKeyId(key, issuer)) : keys;
  const [signingKey] = candidates;
  if (!signingKey) return unknownSigner(issuer);
  try {
    const message = await createMessage({ binary: content });
    const { signatures } = await verify({
      message,
      signature,
      verificationKeys: candidates,
      date: verificationDate(),
      format: "binary",
    });
    const [result] = signatures;
    if (!result) return invalidPgpSignature("no-signature", issuer);
    // Rejects when the signature doesn't match, which the catch below turns into an "invalid"
    // verdict.
    await result.verified;
    const key = candidates.find((candidate) => hasKeyId(candidate, result.keyID.toHex())) ?? signingKey;
    const created = (await result.signature).packets[0]?.created ?? null;
    // The date is written after the spread because verdictOnSigner returns a null signedAt that
    // would otherwise win.
    return { ...(await verdictOnSigner(key, fromEmail)), signedAt: created?.toISOString() ?? null };
  } catch (error) {
    return invalidPgpSignature((error as Error).message || "signature-mismatch", issuer);
  }
}

/** Encrypts the content, and signs it if there is a signer, in one OpenPGP message. */
export async function encryptArmored(
  content: Uint8Array,
  recipientPublicArmored: string[],
  signer: PgpSecretKey | null,
): Promise<string> {
  const encryptionKeys: Key[] = [];
  // One unreadable recipient key makes the whole encryption fail, unlike in readAllKeys: skipping
  // it would leave that recipient unable to read the mail.
  for (const armoredKeys of recipientPublicArmored) encryptionKeys.push(...(await readKeys({ armoredKeys })));
  if (encryptionKeys.length === 0) throw new Refusal("no-recipient-keys");
  return encrypt({
    message: await createMessage({ binary: content }),
    encryptionKeys,
    ...(signer && { signingKeys: await unlockKey(signer) }),
  });
}

export async function decryptArmored(
  armoredMessage: string,
  keys: PgpSecretKey[],
  verificationArmored: string[] = [],
  fromEmail: string | null = null,
): Promise<{ data: Uint8Array; signature: PgpVerification | null }> {
  // The armoured length stands in for the packed size: 10,000 characters allow MB plus 1,000,000
  // bytes of output. Reading and decrypting both get the limit.
  const limits = { maxDecompressedMessageSize: unpackedBytesMax(armoredMessage.length) };
  const message = await readMessage({ armoredMessage, config: limits });
  const recipientKeyIds = message.getEncryptionKeyIDs().map((id) => id.toHex());
  const decryptionKeys = await usableKeys(keys, recipientKeyIds);
  // A matching key whose passphrase is missing or wrong ends here too, since usableKeys drops it.
  if (decryptionKeys.length === 0) throw new Refusal("no-matching-key");
  const verificationKeys = await readAllKeys(verificationArmored);
  const { data, signatures } = await decrypt({
    message,
    config: limits,
    decryptionKeys,
    date: verificationDate(),
    format: "binary",
    ...(verificationKeys.length > 0 && { verificationKeys }),
  });
  const [first] = signatures;
  if (!first) return { data, signature: null };
  const keyId = first.keyID.toHex();
  const key = verificationKeys.find((candidate) => hasKeyId(candidate, keyId));
  if (!key) return { data, signature: unknownSigner(keyId) };
  // A failed check doesn't withhold the plaintext; the data is returned along with the "invalid"
  // verdict.
  const signature = await first.verified.then(
    () => verdictOnSigner(key, fromEmail),
    (error: Error) => invalidPgpSignature(error.message, key.getFingerprint()),
  );
  return { data, signature };
}

export function invalidPgpSignature(reason: string, fingerprint: string | null = null): PgpVerification {
  return { state: "invalid", fingerprint, signer: null, reason, signedAt: null };
}

export function unknownSigner(keyId: string | null): PgpVerification {
  return {
    state: "unknown-signer",
    fingerprint: keyId,
    signer: null,
    reason: "no-public-key",
    signedAt: null,
  };
}

/** Unreadable texts are skipped. */
export async function readAllKeys(armoredTexts: string[]): Promise<Key[]> {
  const read = await Promise.all(
    armoredTexts.map((armoredKeys) => readKeys({ armoredKeys }).catch(() => [])),
  );
  return read.flat();
}

export function hasKeyId(key: Key, keyId: string): boolean {
  return key.getKeyIDs().some((id) => id.toHex() === keyId);
}

export async function verdictOnSigner(key: Key, fromEmail: string | null): Promise<PgpVerification> {
  const userIds = await certifiedUserIdsOf(key);
  // parseUserId lowercases the key's addresses, so fromEmail must already be lowercase to match.
  const named = userIds.find(({ email }) => email === fromEmail);
  // Without a sender address or a certified user id there is nothing to compare, and the state
  // stays "valid".
  const mismatch = fromEmail !== null && userIds.length > 0 && !named;
  // On a mismatch the signer is the key's first certified user id, which shows whose key it was.
  return {
    state: mismatch ? "invalid" : "valid",
    fingerprint: key.getFingerprint(),
    signer: named ?? userIds[0] ?? null,
    reason: mismatch ? "from-mismatch" : null,
    signedAt: null,
  };
}

/** The user's keys that the message is encrypted to and that their stored passphrase opens. */
async function usableKeys(keys: PgpSecretKey[], recipientKeyIds: string[]): Promise<PrivateKey[]> {
  const usable: PrivateKey[] = [];
  for (const key of keys) {
    const [stored] = await readAllKeys([key.privateArmored]);
    // A message that lists no recipient ids can't rule out a key, so each readable one is kept for
    // a try.
    if (!stored || (recipientKeyIds.length > 0 && !recipientKeyIds.some((id) => hasKeyId(stored, id))))
      continue;
    const unlocked = await unlockKey(key).catch(() => null);
    if (unlocked) usable.push(unlocked);
  }
  return usable;
}
