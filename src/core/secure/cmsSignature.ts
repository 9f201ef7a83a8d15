/*
 * Creates detached S/MIME signatures and judges received ones. Signing puts the content's digest
 * into signed attributes, signs those with the user's RSA key and sends the certificates along.
 * Verifying finds the first signer's certificate inside the message, then checks the signature,
 * the From address, the validity dates and the chain of authorities, in that order. The first
 * check that fails decides the state and the reason.
 */
import { webcrypto } from "node:crypto";
import * as asn1js from "asn1js";
import * as pkijs from "pkijs";
import { Refusal } from "../../common/codedError";
import { distrustReason } from "./certificateChain";
import { type CertificateInfo, certInfo, toPkijsCertificate } from "./certificates";
import { isSignedBy } from "./cmsSignatureCheck";
import { isIssuedTo } from "./isIssuedTo";

/** One of the user's certificates with its key, and the authorities sent along with its signatures. */
export interface SmimeSigner {
  certPem: string;
  /**
   * Has to be an unencrypted RSA key in PKCS#8 form, since `signDetached` imports the decoded text
   * as exactly that.
   */
  keyPem: string;
  chainPems: string[];
}

/**
 * "invalid" means that something is broken or contradicts the message; "unknown-signer" means that
 * nobody can be vouched for. `reason` is null only for "valid".
 */
export interface SmimeVerification {
  state: "valid" | "invalid" | "unknown-signer";
  signer: CertificateInfo | null;
  reason: string | null;
  /**
   * The signer's own claim in ISO format, which no check here confirms. Null when it is absent or
   * unreadable.
   */
  signedAt: string | null;
}

export interface SmimeTrust {
  /** The user's own certificates and added authorities. Well-known authorities are trusted in any case. */
  trustedPems: string[];
  /**
   * With null the address comparison is skipped, and only a certificate from `ownPems` can still
   * become "valid".
   */
  fromEmail: string | null;
  /**
   * The certificates that the user signs with at that address. They count as the user's even if they name no
   * address.
   */
  ownPems?: string[];
}

const ID_DATA = "1.2.840.113549.1.7.1";
const ID_SIGNED_DATA = "1.2.840.113549.1.7.2";
const CONTENT_TYPE = "1.2.840.113549.1.9.3";
const MESSAGE_DIGEST = "1.2.840.113549.1.9.4";
const SIGNING_TIME = "1.2.840.113549.1.9.5";
const SUBJECT_KEY_IDENTIFIER = "2.5.29.14";

export async function signDetached(content: Uint8Array, signer: SmimeSigner): Promise<Buffer> {
  const [certificate, ...chain] = [signer.certPem, ...signer.chainPems].map(toPkijsCertificate);
  if (!certificate) throw new Refusal("no-certificate");
  // The signature covers the attributes, and this digest among them is what ties it to the
  // content.
  const digest = await webcrypto.subtle.digest("SHA-256", content);
  const signed = new pkijs.SignedData({
    version: 1,
    encapContentInfo: new pkijs.EncapsulatedContentInfo({ eContentType: ID_DATA }),
    certificates: [certificate, ...chain],
    signerInfos: [
      new pkijs.SignerInfo({
        version: 1,
        sid: issuerAndSerial(certificate),
        signedAttrs: new pkijs.SignedAndUnsignedAttributes({
          type: 0,
          attributes: [
            attribute(CONTENT_TYPE, new asn1js.ObjectIdentifier({ value: ID_DATA })),
            attribute(SIGNING_TIME, new asn1js.UTCTime({ valueDate: new Date() })),
            attribute(MESSAGE_DIGEST, new asn1js.OctetString({ valueHex: digest })),
          ],
        }),
      }),
    ],
  });
  const algorithm = { name: "RSASSA-PKCS1-v1_5", hash: "SHA-256" };
  // Removes the BEGIN and END lines and all white space, which leaves the plain base64 of the key.
  const pkcs8 = Buffer.from(signer.keyPem.replace(/-----[^-]+-----|\s/g, ""), "base64");
  const key = await webcrypto.subtle.importKey("pkcs8", pkcs8, algorithm, false, ["sign"]);
  // Index 0 is the only signer info above. Signing has to come before the structure is encoded,
  // because it fills in the signature.
  await signed.sign(key, 0, "SHA-256", content);
  const info = new pkijs.ContentInfo({ contentType: ID_SIGNED_DATA, content: signed.toSchema(true) });
  return Buffer.from(info.toSchema().toBER());
}

/** `content` is null when it is embedded in the signature. */
export async function verifySignature(
  der: Uint8Array,
  content: Uint8Array | null,
  trust: SmimeTrust,
): Promise<SmimeVerification> {
  const signed = parseSignedData(der);
  if (typeof signed === "string") return invalidSignature(signed);
  // Further signers, if there are any, have no influence on the verdict.
  const signerInfo = signed.signerInfos[0];
  if (!signerInfo) return invalidSignature("no-signer");
  const certificate = findSignerCert(signed.certificates ?? [], signerInfo);
  if (!certificate) return invalidSignature("signer-certificate-missing");

  const signer = certInfo(toDer(certificate));
  // Keeps the signer and the claimed time in later failures too, so that they can still be shown.
  const verdict = (state: SmimeVerification["state"], reason: string | null): SmimeVerification => ({
    state,
    reason,
    signer,
    signedAt: signingTime(signerInfo),
  });
  // Comes before the other checks because they judge a certificate that merely came with the
  // message. Only an intact signature shows that its key was used.
  const isIntact = isSignedBy(signer, signed, signerInfo, content);
  // No signer is named: nothing shows that it was the certificate's owner.
  if (isIntact === null) return { ...verdict("unknown-signer", "unsupported-signature"), signer: null };
  if (!isIntact) return verdict("invalid", "signature-mismatch");
  const isNamed = trust.fromEmail !== null && isIssuedTo(signer, trust.fromEmail);
  if (trust.fromEmail && !isNamed && signer.emails.length > 0) return verdict("invalid", "from-mismatch");
  const now = new Date().toISOString();
  // Compares text, so the certificate's dates must have the same ISO format as `now`. What counts
  // is the time of the check, not the claimed signing time.
  if (now < signer.notBefore || now > signer.notAfter) return verdict("invalid", "certificate-expired");
  // The set may also hold other kinds of certificate, which `toDer` doesn't take.
  const carried = (signed.certificates ?? []).filter((item) => item instanceof pkijs.Certificate).map(toDer);
  const distrust = await distrustReason(signer, carried, trust.trustedPems);
  if (distrust !== null) return verdict("unknown-signer", distrust);
  // An authority vouches only for the addresses that it wrote into the certificate.
  return isNamed || isOwn(signer, trust) ? verdict("valid", null) : verdict("unknown-signer", "no-address");
}

/**
 * Compares fingerprints, so differences in how the PEM text is laid out don't matter.
 */
const isOwn = ({ fingerprint }: CertificateInfo, { ownPems = [] }: SmimeTrust) =>
  ownPems.some((pem) => certInfo(pem).fingerprint === fingerprint);

/**
 * For failures that come before a signer's certificate has been found.
 */
export function invalidSignature(reason: string): SmimeVerification {
  return { state: "invalid", reason, signer: null, signedAt: null };
}

/** The signed data, or the reason why there is none. */
export function parseSignedData(der: Uint8Array): pkijs.SignedData | string {
  try {
    const info = pkijs.ContentInfo.fromBER(der);
    if (info.contentType !== ID_SIGNED_DATA) return "not-signed-data";
    return new pkijs.SignedData({ schema: info.content });
  } catch {
    return "malformed-signature";
  }
}

/**
 * A signer is identified either by issuer and serial number or by a subject key identifier. Null
 * when no certificate in the message fits.
 */
function findSignerCert(
  certificates: pkijs.CertificateSetItem[],
  signerInfo: pkijs.SignerInfo,
): pkijs.Certificate | null {
  const sid = signerInfo.sid;
  const matches = (certificate: pkijs.Certificate): boolean => {
    // Serial numbers are unique only within one authority, so the issuer has to match as well.
    if (sid instanceof pkijs.IssuerAndSerialNumber) {
      return (
        sameBytes(
          certificate.serialNumber.valueBlock.valueHexView,
          sid.serialNumber.valueBlock.valueHexView,
        ) && sameBytes(certificate.issuer.toSchema().toBER(), sid.issuer.toSchema().toBER())
      );
    }
    const certificateKeyId = certificate.extensions?.find(
      ({ extnID }) => extnID === SUBJECT_KEY_IDENTIFIER,
    )?.parsedValue;
    // The identifier may be tagged directly or wrapped around an inner octet string; a constructed
    // block means the latter.
    const signerKeyId = sid.idBlock.isConstructed ? sid.valueBlock.value[0] : sid;
    // A certificate without the extension must not match.
    return (
      certificateKeyId !== undefined &&
      sameBytes(certificateKeyId.valueBlock.valueHexView, signerKeyId.valueBlock.valueHexView)
    );
  };
  return (
    (certificates.find((item) => item instanceof pkijs.Certificate && matches(item)) as pkijs.Certificate) ??
    null
  );
}

function signingTime(signerInfo: pkijs.SignerInfo): string | null {
  const value = signerInfo.signedAttrs?.attributes.find(({ type }) => type === SIGNING_TIME)?.values[0];
  const isTime = value instanceof asn1js.UTCTime || value instanceof asn1js.GeneralizedTime;
  const time = isTime ? value.toDate() : null;
  // `toISOString` throws on an invalid date, so that case becomes null first.
  return time && !Number.isNaN(time.getTime()) ? time.toISOString() : null;
}

function issuerAndSerial({ issuer, serialNumber }: pkijs.Certificate): pkijs.IssuerAndSerialNumber {
  return new pkijs.IssuerAndSerialNumber({ issuer, serialNumber });
}

function attribute(type: string, value: asn1js.BaseBlock): pkijs.Attribute {
  return new pkijs.Attribute({ type, values: [value] });
}

function toDer(certificate: pkijs.Certificate): Buffer {
  return Buffer.from(certificate.toSchema().toBER());
}

/**
 * The casts only satisfy the type checker: `Buffer.from` takes both kinds. Different lengths count
 * as unequal.
 */
function sameBytes(a: ArrayBuffer | Uint8Array, b: ArrayBuffer | Uint8Array): boolean {
  return Buffer.from(a as Uint8Array).equals(Buffer.from(b as Uint8Array));
}
