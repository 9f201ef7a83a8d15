import { certInfo, parseCertificates } from "./certificates";
import * as pgp from "./pgp";
import * as pgpKeys from "./pgpKeys";
import { readPkcs12 } from "./pkcs12";
import * as smime from "./smime";

/** The operations that need the large libraries and can take a second, with plain data in and out. */
export const mailCrypto = {
  signSmime: smime.signMessage as ReturnsBytes<typeof smime.signMessage>,
  encryptSmime: smime.encryptMessage as ReturnsBytes<typeof smime.encryptMessage>,
  unwrapSmime: smime.unwrapSmime,
  signPgp: pgp.signMessage as ReturnsBytes<typeof pgp.signMessage>,
  encryptPgp: pgp.encryptMessage as ReturnsBytes<typeof pgp.encryptMessage>,
  unwrapPgp: pgp.unwrapPgp,
  certInfo: async (pem: string) => certInfo(pem),
  parseCertificates: async (file: Uint8Array) => parseCertificates(file),
  pgpKeyInfo: pgpKeys.keyInfo,
  pgpCanEncrypt: pgpKeys.canEncrypt,
  mergePgpKeys: pgpKeys.mergeKeys,
  readPgpKeys: pgpKeys.readKeys,
  armorPgpKeyFile: async (file: Uint8Array) => pgpKeys.armorKeyFile(file),
  generatePgpKey: pgpKeys.generateKeyPair,
  checkPgpPassphrase: pgpKeys.checkPassphrase,
  // Some programs protect such a file so that checking its password is slow.
  readPkcs12: async (file: Uint8Array, password: string) => readPkcs12(file, password),
};

/** A `Buffer` that crosses threads arrives as a plain byte array. */
type ReturnsBytes<T extends (...args: never[]) => unknown> = (...args: Parameters<T>) => Promise<Uint8Array>;

export type MailCrypto = typeof mailCrypto;
