import { certInfo, parseCertificates } from "./certificates";
import * as pgp from "./pgp";
import * as pgpKeys from "./pgpKeys";
import { importPkcs12 } from "./pkcs12";
import * as smime from "./smime";

/** The operations that need the large libraries and can take a second, with plain data in and out. */
export const mailCrypto = {
  signSmime: smime.signMessage as Crypto<typeof smime.signMessage>,
  encryptSmime: smime.encryptMessage as Crypto<typeof smime.encryptMessage>,
  unwrapSmime: smime.unwrapSmime,
  signPgp: pgp.signMessage as Crypto<typeof pgp.signMessage>,
  encryptPgp: pgp.encryptMessage as Crypto<typeof pgp.encryptMessage>,
  unwrapPgp: pgp.unwrapPgp,
  certInfo: async (pem: string) => certInfo(pem),
  parseCertificates: async (file: Uint8Array) => parseCertificates(file),
  pgpKeyInfo: pgpKeys.keyInfo,
  pgpCanEncrypt: pgpKeys.canEncrypt,
  mergePgpKeys: pgpKeys.mergeKeys,
  readPgpKeys: pgpKeys.readKeys,
  readPgpKeyFile: async (file: Uint8Array) => pgpKeys.readKeyFile(file),
  generatePgpKey: pgpKeys.generateKeyPair,
  opensPgpKey: pgpKeys.checkPassphrase,
  // Some programs protect such a file so that checking its password is slow.
  openPkcs12: async (file: Uint8Array, password: string) => importPkcs12(file, password),
};

/** A `Buffer` that crosses threads arrives as a plain byte array. */
type Crypto<T extends (...args: never[]) => unknown> = (...args: Parameters<T>) => Promise<Uint8Array>;

export type MailCrypto = typeof mailCrypto;
