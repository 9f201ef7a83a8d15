/*
 * Packs content into a CMS enveloped-data message and opens such messages again. Encrypting uses
 * one fresh content key and has that key wrapped once for each certificate. Decrypting pairs the
 * RSA recipient entries with the user's keys: a key unwraps the content key, which then decrypts
 * the content, and the first pair that works ends the search. Inside that search, null and a
 * thrown error both mean that the pair failed.
 */
import {
  constants,
  createCipheriv,
  createDecipheriv,
  createPrivateKey,
  type KeyObject,
  privateDecrypt,
  randomBytes,
} from "node:crypto";
import * as asn1js from "asn1js";
import * as pkijs from "pkijs";
import { Refusal } from "../../common/codedError";
import { nextTurn } from "../turns";
import { encryptKeyForRecipient, toOctetString } from "./cmsRecipients";
import { HASH_BY_OID } from "./cmsSignatureCheck";

const ID_DATA = "1.2.840.113549.1.7.1";
const AES_256_CBC = "2.16.840.1.101.3.4.1.42";
const ID_ENVELOPED_DATA = "1.2.840.113549.1.7.3";
const RSA_ENCRYPTION = "1.2.840.113549.1.1.1";
const RSAES_OAEP = "1.2.840.113549.1.1.7";

const CIPHER_BY_OID: Record<string, { name: string; keyBytes: number }> = {
  "2.16.840.1.101.3.4.1.2": { name: "aes-128-cbc", keyBytes: 16 },
  "2.16.840.1.101.3.4.1.22": { name: "aes-192-cbc", keyBytes: 24 },
  "2.16.840.1.101.3.4.1.42": { name: "aes-256-cbc", keyBytes: 32 },
  "1.2.840.113549.3.7": { name: "des-ede3-cbc", keyBytes: 24 },
};

const SLICE_BYTES = 1024 * 1024;

/** Encrypts the content for the owners of the certificates. */
export async function encryptEnveloped(content: Uint8Array, recipientCertPems: string[]): Promise<Buffer> {
  if (recipientCertPems.length === 0) throw new Refusal("no-recipient-certificates");
  // All recipients share this key, so the content is encrypted only once. Both values must be new
  // for each message: 32 bytes for AES-256, 16 for one CBC block.
  const [contentKey, iv] = [randomBytes(32), randomBytes(16)];
  const cipher = createCipheriv("aes-256-cbc", contentKey, iv);
  const encrypted = Buffer.concat([cipher.update(content), cipher.final()]);
  const enveloped = new pkijs.EnvelopedData({
    version: 2,
    recipientInfos: recipientCertPems.map((pem) => encryptKeyForRecipient(pem, contentKey)),
    encryptedContentInfo: new pkijs.EncryptedContentInfo({
      contentType: ID_DATA,
      contentEncryptionAlgorithm: new pkijs.AlgorithmIdentifier({
        algorithmId: AES_256_CBC,
        algorithmParams: toOctetString(iv),
      }),
      encryptedContent: toOctetString(encrypted),
      disableSplit: true,
    }),
  });
  const info = new pkijs.ContentInfo({ contentType: ID_ENVELOPED_DATA, content: enveloped.toSchema() });
  return Buffer.from(info.toSchema().toBER());
}

/**
 * Tries each of the user's keys, which are all RSA. Fails with "no-matching-key" when none opens the message.
 */
export async function decryptEnveloped(der: Uint8Array, keyPems: string[]): Promise<Buffer> {
  const info = pkijs.ContentInfo.fromBER(der);
  if (info.contentType !== ID_ENVELOPED_DATA) throw new Refusal("not-enveloped-data");
  const enveloped = new pkijs.EnvelopedData({ schema: info.content });
  for (const { value: recipient } of enveloped.recipientInfos) {
    if (!(recipient instanceof pkijs.KeyTransRecipientInfo)) continue;
    for (const keyPem of keyPems) {
      // A bad PEM, a failed unwrap or wrong padding must not end the search, hence the catch.
      // Empty content still counts as found, since an empty Buffer is truthy.
      const plain = await decryptFor(recipient, keyPem, enveloped.encryptedContentInfo).catch(() => null);
      if (plain) return plain;
    }
  }
  throw new Refusal("no-matching-key");
}

/**
 * Being async turns whatever `createPrivateKey` throws into a rejection, which the caller's
 * `catch` can handle.
 */
async function decryptFor(
  recipient: pkijs.KeyTransRecipientInfo,
  keyPem: string,
  content: pkijs.EncryptedContentInfo,
): Promise<Buffer | null> {
  return decryptContent(content, unwrapContentKey(recipient, createPrivateKey(keyPem)));
}

function unwrapContentKey(recipient: pkijs.KeyTransRecipientInfo, key: KeyObject): Buffer | null {
  const { algorithmId, algorithmParams } = recipient.keyEncryptionAlgorithm;
  const wrapped = Buffer.from(recipient.encryptedKey.getValue());
  if (algorithmId === RSAES_OAEP) {
    return privateDecrypt(
      { key, padding: constants.RSA_PKCS1_OAEP_PADDING, oaepHash: oaepHash(algorithmParams) },
      wrapped,
    );
  }
  if (algorithmId === RSA_ENCRYPTION) {
    // Node no longer removes the padding that most mail programs still use.
    return stripPkcs1Padding(privateDecrypt({ key, padding: constants.RSA_NO_PADDING }, wrapped));
  }
  return null;
}

/**
 * SHA-1 is the standard's default when the parameters name no hash; unreadable parameters and
 * unlisted hashes end up there too.
 */
function oaepHash(params: unknown): string {
  try {
    const { hashAlgorithm } = new pkijs.RSAESOAEPParams({ schema: params });
    return HASH_BY_OID[hashAlgorithm.algorithmId] ?? "sha1";
  } catch {
    return "sha1";
  }
}

/** 00 02, at least eight bytes other than zero, 00, the content key. */
function stripPkcs1Padding(block: Buffer): Buffer | null {
  // Searching from index 2 skips the leading 00. With a 256-byte block and a 32-byte key, the
  // separator is at 223 and the key starts at 224. Without a separator, -1 fails the `end >= 10`
  // test.
  const end = block.indexOf(0, 2);
  return block[0] === 0 && block[1] === 2 && end >= 10 ? block.subarray(end + 1) : null;
}

async function decryptContent(
  info: pkijs.EncryptedContentInfo,
  contentKey: Buffer | null,
): Promise<Buffer | null> {
  const { algorithmId, algorithmParams } = info.contentEncryptionAlgorithm;
  const cipher = CIPHER_BY_OID[algorithmId];
  if (!cipher || !(algorithmParams instanceof asn1js.OctetString)) return null;
  // Also stops the null of a failed unwrap, whose length is undefined here.
  if (contentKey?.length !== cipher.keyBytes) return null;
  const decipher = createDecipheriv(cipher.name, contentKey, Buffer.from(algorithmParams.getValue()));
  const encrypted = Buffer.from(info.getEncryptedContent());
  const plain: Buffer[] = [];
  // Decrypts in slices with an await after each one: 2.5 MiB takes three.
  for (let at = 0; at < encrypted.length; at += SLICE_BYTES) {
    plain.push(decipher.update(encrypted.subarray(at, at + SLICE_BYTES)));
    await nextTurn();
  }
  // `final` checks the padding and throws when it is wrong, so no partial text is returned.
  return Buffer.concat([...plain, decipher.final()]);
}
