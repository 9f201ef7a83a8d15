/*
 * Wraps one content key for the owner of one certificate and returns the matching CMS recipient
 * entry. The certificate's key type picks the path: an elliptic-curve key agrees on a secret with
 * a one-time key, and the hash of that secret wraps the content key, while other keys go to
 * RSA-OAEP. Both kinds of entry name the recipient by issuer and serial number.
 */
import {
  constants,
  createCipheriv,
  createHash,
  diffieHellman,
  generateKeyPairSync,
  type KeyObject,
  publicEncrypt,
  X509Certificate,
} from "node:crypto";
import * as asn1js from "asn1js";
import * as pkijs from "pkijs";
import { toPkijsCertificate } from "./certificates";

const SHA256 = "2.16.840.1.101.3.4.2.1";
const MASK_GENERATION = "1.2.840.113549.1.1.8";
const RSAES_OAEP = "1.2.840.113549.1.1.7";
const ECDH_WITH_SHA256 = "1.3.132.1.11.1";
const AES256_WRAP = "2.16.840.1.101.3.4.1.45";
const EC_PUBLIC_KEY = "1.2.840.10045.2.1";
/**
 * AES key wrap checks for this fixed value when unwrapping, so it has to be the standard one. It
 * is neither random nor secret.
 */
const KEY_WRAP_IV = Buffer.alloc(8, 0xa6);

/**
 * Encrypts the content key for the owner of a certificate. This uses Node's own cryptography, since the CMS
 * toolkit supports few curves.
 */
export function encryptKeyForRecipient(certPem: string, contentKey: Buffer): pkijs.RecipientInfo {
  const { issuer, serialNumber } = toPkijsCertificate(certPem);
  const { publicKey } = new X509Certificate(certPem);
  const recipient = new pkijs.IssuerAndSerialNumber({ issuer, serialNumber });
  return publicKey.asymmetricKeyType === "ec"
    ? new pkijs.RecipientInfo({ variant: 2, value: keyAgreementRecipient(recipient, publicKey, contentKey) })
    : new pkijs.RecipientInfo({ variant: 1, value: keyTransportRecipient(recipient, publicKey, contentKey) });
}

function keyTransportRecipient(rid: pkijs.IssuerAndSerialNumber, key: KeyObject, contentKey: Buffer) {
  const hashAlgorithm = algorithm(SHA256, new asn1js.Null());
  // The defaults for both the hash and the mask generation are SHA-1, so SHA-256 has to be named
  // in each.
  const maskGenAlgorithm = algorithm(MASK_GENERATION, hashAlgorithm.toSchema());
  const parameters = new pkijs.RSAESOAEPParams({ hashAlgorithm, maskGenAlgorithm });
  // Node uses `oaepHash` for the mask generation as well. It must agree with the parameters above,
  // which tell the recipient how to decrypt.
  const padding = { padding: constants.RSA_PKCS1_OAEP_PADDING, oaepHash: "sha256" };
  return new pkijs.KeyTransRecipientInfo({
    version: 0,
    rid,
    keyEncryptionAlgorithm: algorithm(RSAES_OAEP, parameters.toSchema()),
    encryptedKey: toOctetString(publicEncrypt({ key, ...padding }, contentKey)),
  });
}

/** Derives the key that wraps the content key from a one-time key pair and the recipient's key. */
function keyAgreementRecipient(rid: pkijs.IssuerAndSerialNumber, publicKey: KeyObject, contentKey: Buffer) {
  // Key agreement needs both keys on the same curve, so the recipient's key decides it.
  const namedCurve = publicKey.asymmetricKeyDetails?.namedCurve ?? "";
  const ephemeralKeys = generateKeyPairSync("ec", { namedCurve });
  const secret = diffieHellman({ privateKey: ephemeralKeys.privateKey, publicKey });
  // The wrapped key is eight bytes longer than the content key: 32 bytes become 40.
  const wrap = createCipheriv("id-aes256-wrap", deriveWrappingKey(secret), KEY_WRAP_IV);
  const encryptedKey = toOctetString(Buffer.concat([wrap.update(contentKey), wrap.final()]));
  // The trip through DER yields the bare public point, which is what the originator field holds.
  const ephemeralPublicKey = pkijs.PublicKeyInfo.fromBER(
    ephemeralKeys.publicKey.export({ type: "spki", format: "der" }),
  );
  return new pkijs.KeyAgreeRecipientInfo({
    version: 3,
    originator: new pkijs.OriginatorIdentifierOrKey({
      variant: 3,
      value: new pkijs.OriginatorPublicKey({
        algorithm: algorithm(EC_PUBLIC_KEY),
        publicKey: ephemeralPublicKey.subjectPublicKey,
      }),
    }),
    keyEncryptionAlgorithm: algorithm(ECDH_WITH_SHA256, algorithm(AES256_WRAP).toSchema()),
    recipientEncryptedKeys: new pkijs.RecipientEncryptedKeys({
      encryptedKeys: [
        new pkijs.RecipientEncryptedKey({
          rid: new pkijs.KeyAgreeRecipientIdentifier({ variant: 1, value: rid }),
          encryptedKey,
        }),
      ],
    }),
  });
}

/** The derivation of RFC 5753: one round is enough for 256 bits. */
function deriveWrappingKey(secret: Buffer): Buffer {
  // The length of the wrapping key in bits as a four-byte big-endian number: 1 * 256 + 0 = 256.
  const bits = Buffer.from([0, 0, 1, 0]);
  const sharedInfo = new pkijs.ECCCMSSharedInfo({
    keyInfo: algorithm(AES256_WRAP),
    suppPubInfo: toOctetString(bits),
  });
  // The recipient repeats this hash, so the order (secret, round counter 1, shared info) and the
  // encoding must match exactly. The 32-byte digest is the AES-256 key.
  return createHash("sha256")
    .update(secret)
    .update(Buffer.from([0, 0, 0, 1]))
    .update(Buffer.from(sharedInfo.toSchema().toBER()))
    .digest();
}

/**
 * Without parameters the field is left out altogether, which is encoded differently from an
 * explicit ASN.1 Null.
 */
function algorithm(algorithmId: string, algorithmParams?: unknown): pkijs.AlgorithmIdentifier {
  return new pkijs.AlgorithmIdentifier({
    algorithmId,
    ...(algorithmParams !== undefined && { algorithmParams }),
  });
}

/**
 * The copy matters: a Buffer can be a view into a larger pool, and its `.buffer` would then bring
 * in unrelated bytes.
 */
export const toOctetString = (bytes: Uint8Array) =>
  new asn1js.OctetString({ valueHex: new Uint8Array(bytes).buffer });
