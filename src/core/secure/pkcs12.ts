/*
 * Reads a PKCS#12 file into PEM texts: its private key, the certificate that belongs to it and the
 * remaining certificates. readPkcs12 decodes the file with the password, takes the first key and
 * matches the certificates against it. Loading the module also replaces node-forge's pbkdf2 for
 * the whole process, which has to happen before a file is decoded.
 */
import { createPrivateKey, pbkdf2Sync, X509Certificate } from "node:crypto";
import forge from "node-forge";
import { Refusal } from "../../common/codedError";
import { type CertificateInfo, certInfo } from "./certificates";

export interface Pkcs12Bundle {
  keyPem: string;
  certPem: string;
  /**
   * The other certificates in the order they were read, not sorted into a chain.
   */
  chainPems: string[];
  info: CertificateInfo;
}

// The password is encoded as UTF-16 for the checksum and as UTF-8 for modern ciphers; the library only does
// the former.
forge.pkcs5.pbkdf2 = ((
  password: string,
  salt: string,
  rounds: number,
  length: number,
  hash?: forge.md.MessageDigest,
) =>
  pbkdf2Sync(
    Buffer.from(password, "utf8"),
    Buffer.from(salt, "latin1"),
    rounds,
    length,
    (hash as { algorithm?: string } | undefined)?.algorithm ?? "sha1",
  ).toString("latin1")) as typeof forge.pkcs5.pbkdf2;

/** Fails with "bad-password", "no-private-key" or "no-certificate". Only RSA keys are read. */
export function readPkcs12(bytes: Uint8Array, password: string): Pkcs12Bundle {
  const file = decodePkcs12(bytes, password);
  // Password-protected key bags are preferred; plain ones count only if no protected one yields a
  // key.
  const key = firstKey(file, forge.pki.oids.pkcs8ShroudedKeyBag) ?? firstKey(file, forge.pki.oids.keyBag);
  if (!key) throw new Refusal("no-private-key");
  const keyPem = forge.pki.privateKeyInfoToPem(forge.pki.wrapRsaPrivateKey(forge.pki.privateKeyToAsn1(key)));
  const certificates = bags(file, forge.pki.oids.certBag).flatMap(certificateOf);
  const privateKey = createPrivateKey(keyPem);
  // The certificate is found by its public key and not by its position; if none matches the
  // private key, the first one is taken.
  const leaf = certificates.find((certificate) => certificate.checkPrivateKey(privateKey)) ?? certificates[0];
  if (!leaf) throw new Refusal("no-certificate");
  return {
    keyPem,
    certPem: leaf.toString(),
    chainPems: certificates.filter((certificate) => certificate !== leaf).map(String),
    info: certInfo(leaf.toString()),
  };
}

function decodePkcs12(bytes: Uint8Array, password: string): forge.pkcs12.Pkcs12Pfx {
  // node-forge works on strings with one character per byte, which latin1 gives.
  const der = forge.util.createBuffer(Buffer.from(bytes).toString("latin1"));
  try {
    return forge.pkcs12.pkcs12FromAsn1(forge.asn1.fromDer(der, false), false, password);
  } catch (error) {
    // Errors are told apart by their wording here; one without these words is passed on unchanged.
    if (/mac|password|invalid|decrypt/i.test(String(error))) throw new Refusal("bad-password");
    throw error;
  }
}

function bags(file: forge.pkcs12.Pkcs12Pfx, bagType: string | undefined): forge.pkcs12.Bag[] {
  return bagType ? (file.getBags({ bagType })[bagType] ?? []) : [];
}

/** The library leaves a certificate unparsed when it doesn't know the authority's signature algorithm. */
function certificateOf({ cert, asn1 }: forge.pkcs12.Bag): X509Certificate {
  const structure = cert ? forge.pki.certificateToAsn1(cert) : asn1;
  return new X509Certificate(Buffer.from(forge.asn1.toDer(structure).getBytes(), "latin1"));
}

function firstKey(
  file: forge.pkcs12.Pkcs12Pfx,
  bagType: string | undefined,
): forge.pki.rsa.PrivateKey | null {
  // Bags without a parsed key are passed over, so an unusable first bag doesn't hide a later one.
  return (bags(file, bagType).find(({ key }) => key)?.key as forge.pki.rsa.PrivateKey) ?? null;
}
