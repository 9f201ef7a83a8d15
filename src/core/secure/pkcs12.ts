import forge from "node-forge";
import { type CertificateInfo, certInfo } from "./certificates";

export interface Pkcs12Bundle {
  keyPem: string;
  certPem: string;
  chainPems: string[];
  info: CertificateInfo;
}

/** Fails with "bad-password", "no-private-key" or "no-certificate". Only RSA keys are read. */
export function importPkcs12(bytes: Uint8Array, password: string): Pkcs12Bundle {
  const file = openPkcs12(bytes, password);
  const key = firstKey(file, forge.pki.oids.pkcs8ShroudedKeyBag) ?? firstKey(file, forge.pki.oids.keyBag);
  if (!key) throw new Error("no-private-key");
  const certificates = bags(file, forge.pki.oids.certBag).flatMap(({ cert }) => cert ?? []);
  const leaf = certificates.find((cert) => rsaModulus(cert).equals(key.n)) ?? certificates[0];
  if (!leaf) throw new Error("no-certificate");
  const certPem = forge.pki.certificateToPem(leaf);
  return {
    keyPem: forge.pki.privateKeyInfoToPem(forge.pki.wrapRsaPrivateKey(forge.pki.privateKeyToAsn1(key))),
    certPem,
    chainPems: certificates.filter((cert) => cert !== leaf).map((cert) => forge.pki.certificateToPem(cert)),
    info: certInfo(certPem),
  };
}

function openPkcs12(bytes: Uint8Array, password: string): forge.pkcs12.Pkcs12Pfx {
  const der = forge.util.createBuffer(Buffer.from(bytes).toString("latin1"));
  try {
    return forge.pkcs12.pkcs12FromAsn1(forge.asn1.fromDer(der, false), false, password);
  } catch (error) {
    if (/mac|password|invalid|decrypt/i.test(String(error))) throw new Error("bad-password");
    throw error;
  }
}

function bags(file: forge.pkcs12.Pkcs12Pfx, bagType: string | undefined): forge.pkcs12.Bag[] {
  return bagType ? (file.getBags({ bagType })[bagType] ?? []) : [];
}

function firstKey(
  file: forge.pkcs12.Pkcs12Pfx,
  bagType: string | undefined,
): forge.pki.rsa.PrivateKey | null {
  return (bags(file, bagType).find(({ key }) => key)?.key as forge.pki.rsa.PrivateKey) ?? null;
}

function rsaModulus(cert: forge.pki.Certificate): forge.jsbn.BigInteger {
  return (cert.publicKey as forge.pki.rsa.PublicKey).n;
}
