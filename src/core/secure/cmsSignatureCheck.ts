/*
 * Checks one CMS signature against the content with Node's cryptography. It first looks up the
 * algorithms, then compares the signed attributes with the content, and finally verifies the
 * signature over the attributes, or over the content itself when there are none. False means that
 * something doesn't match, null that no judgement is possible, and callers must keep the two
 * apart.
 */
import { constants, createHash, verify, X509Certificate } from "node:crypto";
import * as asn1js from "asn1js";
import * as pkijs from "pkijs";
import type { CertificateInfo } from "./certificates";

const CONTENT_TYPE = "1.2.840.113549.1.9.3";
const MESSAGE_DIGEST = "1.2.840.113549.1.9.4";
const RSA_PSS = "1.2.840.113549.1.1.10";

/**
 * Also used to read the OAEP hash when decrypting, so an entry added here extends both uses.
 */
export const HASH_BY_OID: Record<string, string> = {
  "1.3.14.3.2.26": "sha1",
  "2.16.840.1.101.3.4.2.4": "sha224",
  "2.16.840.1.101.3.4.2.1": "sha256",
  "2.16.840.1.101.3.4.2.2": "sha384",
  "2.16.840.1.101.3.4.2.3": "sha512",
};

/**
 * The hash that each signature algorithm uses. Null: the one that the signer names in `digestAlgorithm`. Undefined: the
 * algorithm does its own hashing.
 */
const SIGNATURE_HASHES: Record<string, string | null | undefined> = {
  "1.2.840.113549.1.1.1": null,
  "1.2.840.113549.1.1.5": "sha1",
  "1.2.840.113549.1.1.14": "sha224",
  "1.2.840.113549.1.1.11": "sha256",
  "1.2.840.113549.1.1.12": "sha384",
  "1.2.840.113549.1.1.13": "sha512",
  "1.2.840.10045.2.1": null,
  "1.2.840.10045.4.1": "sha1",
  "1.2.840.10045.4.3.1": "sha224",
  "1.2.840.10045.4.3.2": "sha256",
  "1.2.840.10045.4.3.3": "sha384",
  "1.2.840.10045.4.3.4": "sha512",
  "1.3.101.112": undefined,
  "1.3.101.113": undefined,
};

/**
 * Whether the signature covers the content; null when it is of a kind that can't be checked here. The CMS
 * toolkit only reads the structure: it supports fewer curves and key types than Node's own cryptography.
 */
export function isSignedBy(
  { pem }: CertificateInfo,
  signed: pkijs.SignedData,
  signerInfo: pkijs.SignerInfo,
  content: Uint8Array | null,
): boolean | null {
  const { digestAlgorithm, signatureAlgorithm, signedAttrs, signature } = signerInfo;
  const digestName = HASH_BY_OID[digestAlgorithm.algorithmId];
  const { algorithmId } = signatureAlgorithm;
  const isPss = algorithmId === RSA_PSS;
  // Tests with `in` because null and undefined are meaningful values in the table; a test of the
  // value would reject those algorithms.
  if (!digestName || !(isPss || algorithmId in SIGNATURE_HASHES)) return null;

  const { eContent, eContentType } = signed.encapContentInfo;
  // Content passed in takes precedence over embedded content. With neither, the check runs over
  // zero bytes.
  const data = content ?? new Uint8Array(eContent?.getValue() ?? new ArrayBuffer());
  let signedBytes = data;
  if (signedAttrs) {
    const value = (wanted: string) => signedAttrs.attributes.find(({ type }) => type === wanted)?.values[0];
    const [type, digest] = [value(CONTENT_TYPE), value(MESSAGE_DIGEST)];
    // The signature below covers only the attributes, so their type and digest must be compared
    // with the message here. Otherwise changed content would go unnoticed.
    if (!(type instanceof asn1js.ObjectIdentifier) || type.getValue() !== eContentType) return false;
    if (!(digest instanceof asn1js.OctetString)) return false;
    if (!createHash(digestName).update(data).digest().equals(Buffer.from(digest.getValue()))) return false;
    // The toolkit keeps these bytes with the SET tag that was signed, not the tag that stands in
    // the message.
    signedBytes = new Uint8Array(signedAttrs.encodedValue);
  }

  const padding = isPss
    ? { padding: constants.RSA_PKCS1_PSS_PADDING, saltLength: constants.RSA_PSS_SALTLEN_AUTO }
    : {};
  try {
    // For example, plain RSA has null in the table and takes the signer's `digestName`, RSA with
    // SHA-256 takes "sha256", and Ed25519 passes undefined to `verify`.
    const hash = isPss ? pssHash(signatureAlgorithm.algorithmParams) : SIGNATURE_HASHES[algorithmId];
    const key = { key: new X509Certificate(pem).publicKey, ...padding };
    return verify(hash === null ? digestName : hash, signedBytes, key, new Uint8Array(signature.getValue()));
  } catch {
    // A key or parameters that Node can't handle prove nothing about the content, hence null and
    // not false.
    return null;
  }
}

function pssHash(params: unknown): string | undefined {
  const { hashAlgorithm } = new pkijs.RSASSAPSSParams({ schema: params });
  return HASH_BY_OID[hashAlgorithm.algorithmId];
}
