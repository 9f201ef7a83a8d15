import { X509Certificate } from "node:crypto";
import * as asn1js from "asn1js";
import * as pkijs from "pkijs";

export interface CertificateInfo {
  /** SHA-256 of the DER form, lower-case hex; identifies the certificate everywhere. */
  fingerprint: string;
  subject: string;
  issuer: string;
  emails: string[];
  notBefore: string;
  notAfter: string;
  serial: string;
  isCa: boolean;
  canSign: boolean;
  canEncrypt: boolean;
  pem: string;
}

interface KeyUsage {
  digitalSignature: boolean;
  nonRepudiation: boolean;
  keyEncipherment: boolean;
  keyAgreement: boolean;
}

const KEY_USAGE = "2.5.29.15";
const SUBJECT_ALT_NAME = "2.5.29.17";
const EMAIL_ATTRIBUTE = "1.2.840.113549.1.9.1";
const RFC822_NAME = 1;
const OTHER_NAME = 0;
/** An address with letters beyond ASCII before its "@". */
const INTERNATIONAL_MAILBOX = "1.3.6.1.5.5.7.8.9";

export function certInfo(pemOrDer: string | Uint8Array): CertificateInfo {
  const x509 = new X509Certificate(pemOrDer);
  const usage = keyUsageBits(x509.raw);
  return {
    fingerprint: certFingerprint(x509),
    subject: distinguishedName(x509.subject),
    issuer: distinguishedName(x509.issuer),
    emails: certEmails(x509.raw),
    notBefore: new Date(x509.validFrom).toISOString(),
    notAfter: new Date(x509.validTo).toISOString(),
    serial: x509.serialNumber.toLowerCase(),
    isCa: x509.ca,
    canSign: !usage || usage.digitalSignature || usage.nonRepudiation,
    canEncrypt: hasRsaOrEcKey(x509) && (!usage || usage.keyEncipherment || usage.keyAgreement),
    pem: typeof pemOrDer === "string" ? pemOrDer : x509.toString(),
  };
}

function hasRsaOrEcKey(x509: X509Certificate): boolean {
  try {
    return ["rsa", "ec"].includes(x509.publicKey.asymmetricKeyType ?? "");
  } catch {
    return false;
  }
}

export function certFingerprint(x509: X509Certificate): string {
  return x509.fingerprint256.replaceAll(":", "").toLowerCase();
}

/** Null means that the certificate may be used for anything. */
function keyUsageBits(der: Uint8Array): KeyUsage | null {
  try {
    const extension = pkijs.Certificate.fromBER(der).extensions?.find(({ extnID }) => extnID === KEY_USAGE);
    const bits: number | undefined = extension?.parsedValue?.valueBlock.valueHexView[0];
    if (bits === undefined) return null;
    return {
      digitalSignature: (bits & 0x80) !== 0,
      nonRepudiation: (bits & 0x40) !== 0,
      keyEncipherment: (bits & 0x20) !== 0,
      keyAgreement: (bits & 0x08) !== 0,
    };
  } catch {
    return null;
  }
}

/** Every PEM certificate of a text, or the one certificate of a DER file. */
export function parseCertificates(bytes: Uint8Array): CertificateInfo[] {
  const blocks = Buffer.from(bytes)
    .toString("utf8")
    .match(/-----BEGIN CERTIFICATE-----.*?-----END CERTIFICATE-----/gs);
  return blocks ? blocks.map((pem) => certInfo(pem)) : [certInfo(bytes)];
}

/** The structure as the CMS toolkit takes it. */
export function toPkijsCertificate(pem: string): pkijs.Certificate {
  return pkijs.Certificate.fromBER(new X509Certificate(pem).raw);
}

// Read from the structure and not from its printed form, in which one name can pass for another.
function certEmails(der: Uint8Array): string[] {
  const certificate = pkijs.Certificate.fromBER(der);
  const altNames = certificate.extensions?.find(({ extnID }) => extnID === SUBJECT_ALT_NAME)?.parsedValue;
  const alternative: string[] = (altNames?.altNames ?? []).flatMap(({ type, value }: pkijs.GeneralName) => {
    if (type === RFC822_NAME) return value;
    return type === OTHER_NAME ? internationalMailbox(value) : [];
  });
  const subject = certificate.subject.typesAndValues
    .filter(({ type }) => type === EMAIL_ATTRIBUTE)
    .map(({ value }) => String(value.valueBlock.value));
  return [...new Set([...alternative, ...subject].map((email) => email.trim().toLowerCase()))];
}

/** The block contains the type of the name and, one level deeper, the name itself. */
function internationalMailbox(otherName: asn1js.Constructed): string[] {
  const [kind, holder] = otherName.valueBlock.value;
  const [name] = holder instanceof asn1js.Constructed ? holder.valueBlock.value : [];
  const isMailbox = kind instanceof asn1js.ObjectIdentifier && kind.getValue() === INTERNATIONAL_MAILBOX;
  return isMailbox && name instanceof asn1js.Utf8String ? [name.getValue()] : [];
}

function distinguishedName(lines: string | undefined): string {
  return (lines ?? "").split("\n").join(", ");
}
