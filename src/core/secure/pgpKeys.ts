import {
  type AlgorithmInfo,
  armor,
  decryptKey,
  enums,
  generateKey,
  type Key,
  type PrivateKey,
  type PublicKey,
  readKey,
  readKeys as readKeysOfBlock,
  readPrivateKey,
  type SignaturePacket,
} from "openpgp";
import { Refusal } from "../../common/codedError";
import type { PgpUserId } from "../../common/records/security";
import { asBuffer } from "./entity";

export interface PgpKeyInfo {
  fingerprint: string;
  keyId: string;
  userIds: PgpUserId[];
  isPrivate: boolean;
  algorithm: string;
  created: string;
  expires: string | null;
  publicArmored: string;
}

/** One of the user's keys, as the secret store keeps it. */
export interface PgpSecretKey {
  privateArmored: string;
  passphrase: string | null;
  /**
   * Its public half, which may be newer, with a later expiry for example; it isn't stored with the secret.
   */
  publicArmored?: string;
}

export interface ParsedPgpKey {
  info: PgpKeyInfo;
  /** Null for a public key. */
  privateArmored: string | null;
}

/** From armoured text or raw packets; only the first key is read. */
export async function keyInfo(key: string | Uint8Array): Promise<PgpKeyInfo> {
  return toKeyInfo(
    await (typeof key === "string" ? readKey({ armoredKey: key }) : readKey({ binaryKey: key })),
  );
}

/**
 * Merges two copies of a key, with everything that its owner signed in either: further addresses, later
 * expiries and revocations. The second copy may come from anybody, so nothing else in it counts.
 */
export async function mergeKeys(storedArmored: string, receivedArmored: string): Promise<PgpKeyInfo> {
  const [stored, received] = await Promise.all(
    [storedArmored, receivedArmored].map((armoredKey) => readKey({ armoredKey })),
  );
  return toKeyInfo(await stored!.toPublic().update(await withOwnSignaturesOnly(received!.toPublic())));
}

async function withOwnSignaturesOnly(key: PublicKey): Promise<PublicKey> {
  const keepValid = async (signatures: SignaturePacket[], type: enums.signature, signed: object) => {
    const checked = signatures.map((signature) =>
      signature.verify(key.keyPacket, type, signed).then(
        () => [signature],
        () => [],
      ),
    );
    return (await Promise.all(checked)).flat();
  };
  for (const user of key.users) {
    const { userID, userAttribute } = user;
    const signed = { userID, userAttribute, key: key.keyPacket };
    user.selfCertifications = await keepValid(user.selfCertifications, enums.signature.certGeneric, signed);
    user.otherCertifications = [];
  }
  for (const subkey of key.subkeys) {
    const signed = { key: key.keyPacket, bind: subkey.keyPacket };
    subkey.bindingSignatures = await keepValid(
      subkey.bindingSignatures,
      enums.signature.subkeyBinding,
      signed,
    );
  }
  key.users = key.users.filter((user) => user.selfCertifications.length > 0);
  key.subkeys = key.subkeys.filter((subkey) => subkey.bindingSignatures.length > 0);
  return key;
}

/** Every key of every armoured block of the text, each armoured separately. */
export async function readKeys(text: string): Promise<ParsedPgpKey[]> {
  const read: ParsedPgpKey[] = [];
  for (const armoredKeys of text.match(
    /-----BEGIN PGP (\w+) KEY BLOCK-----.*?-----END PGP \1 KEY BLOCK-----/gs,
  ) ?? []) {
    for (const key of await readKeysOfBlock({ armoredKeys })) {
      read.push({ info: await toKeyInfo(key), privateArmored: key.isPrivate() ? key.armor() : null });
    }
  }
  return read;
}

/** A key file contains either armour or bare packets. Packets have their first bit set, unlike text. */
export function armorKeyFile(file: Uint8Array): string {
  const bytes = asBuffer(file);
  const isText = bytes.includes("-----BEGIN PGP") || (bytes[0] ?? 0) < 0x80;
  return isText ? bytes.toString("utf8") : armor(enums.armor.publicKey, bytes);
}

export async function generateKeyPair(options: {
  name: string;
  email: string;
  passphrase: string | null;
}): Promise<{ privateArmored: string; publicArmored: string; info: PgpKeyInfo }> {
  const { name, email, passphrase } = options;
  const { privateKey, publicKey } = await generateKey({
    type: "ecc",
    curve: "curve25519Legacy",
    userIDs: { name, email },
    ...(passphrase && { passphrase }),
  });
  return { privateArmored: privateKey, publicArmored: publicKey, info: await keyInfo(publicKey) };
}

/** Fails with "passphrase-required" or "bad-passphrase". */
export async function unlockKey(key: PgpSecretKey): Promise<PrivateKey> {
  const stored = await readPrivateKey({ armoredKey: key.privateArmored });
  const privateKey = key.publicArmored ? await withPublicUpdates(stored, key.publicArmored) : stored;
  if (privateKey.isDecrypted()) return privateKey;
  if (key.passphrase === null) throw new Refusal("passphrase-required");
  try {
    return await decryptKey({ privateKey, passphrase: key.passphrase });
  } catch {
    throw new Refusal("bad-passphrase");
  }
}

async function withPublicUpdates(secret: PrivateKey, publicArmored: string): Promise<PrivateKey> {
  const known = await readKey({ armoredKey: publicArmored });
  // A newer subkey whose secret isn't stored here can't sign.
  known.subkeys = known.subkeys.filter((part) => secret.getKeys(part.getKeyID()).length > 0);
  return secret.update(known);
}

/** Whether the passphrase unlocks the key. */
export async function checkPassphrase(privateArmored: string, passphrase: string | null): Promise<boolean> {
  try {
    await unlockKey({ privateArmored, passphrase });
    return true;
  } catch {
    return false;
  }
}

function parseUserId(text: string): PgpUserId {
  const match = /^(.*?)\s*<([^<>]*)>$/s.exec(text);
  if (!match) return { name: "", email: text.trim().toLowerCase() };
  const [, name = "", email = ""] = match;
  return { name: name.trim().replace(/^"|"$/g, ""), email: email.trim().toLowerCase() };
}

function userIdsOf(key: Key): PgpUserId[] {
  return key.getUserIDs().map(parseUserId);
}

/** The user ids that the key's owner signed. Anybody can add others to a copy of the key. */
export const certifiedUserIdsOf = async (key: Key): Promise<PgpUserId[]> =>
  userIdsOf(await withOwnSignaturesOnly(key.toPublic()));

/** Some keys only sign, and the encryption subkey can expire before the rest. */
export async function canEncrypt(publicArmored: string): Promise<boolean> {
  const encryptionKey = readKey({ armoredKey: publicArmored }).then((key) => key.getEncryptionKey());
  return encryptionKey.then(
    () => true,
    () => false,
  );
}

/** A revoked key counts as one that expired when its owner revoked it. */
async function expiryOf(key: Key): Promise<Date | null> {
  if (await key.isRevoked()) return key.revocationSignatures[0]?.created ?? key.getCreationTime();
  const expires = await key.getExpirationTime().catch(() => null);
  return expires instanceof Date ? expires : null;
}

async function toKeyInfo(key: Key): Promise<PgpKeyInfo> {
  return {
    fingerprint: key.getFingerprint().toLowerCase(),
    keyId: key.getKeyID().toHex().toLowerCase(),
    userIds: userIdsOf(key),
    isPrivate: key.isPrivate(),
    algorithm: algorithmText(key.getAlgorithmInfo()),
    created: key.getCreationTime().toISOString(),
    expires: (await expiryOf(key))?.toISOString() ?? null,
    publicArmored: key.toPublic().armor(),
  };
}

/** The common names of algorithms that the toolkit names differently. */
const KNOWN_AS: Record<string, string> = {
  rsaEncryptSign: "RSA",
  rsaEncrypt: "RSA",
  rsaSign: "RSA",
  dsa: "DSA",
  ecdsa: "ECDSA",
  eddsaLegacy: "Ed25519",
  ed25519: "Ed25519",
  ed448: "Ed448",
};

function algorithmText({ algorithm, curve, bits }: AlgorithmInfo): string {
  const name = KNOWN_AS[algorithm] ?? algorithm;
  // The other curve algorithms each imply a single curve.
  if (algorithm === "ecdsa" && curve) return `${name} (${curve})`;
  return bits ? `${name} ${bits}` : name;
}
