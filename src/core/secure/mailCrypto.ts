import * as pgp from "./pgp";
import * as smime from "./smime";

/** The work on whole messages: plain data in and out, and up to a second of computing for a large one. */
export const mailCrypto = {
  signSmime: smime.signMessage as Crypto<typeof smime.signMessage>,
  encryptSmime: smime.encryptMessage as Crypto<typeof smime.encryptMessage>,
  unwrapSmime: smime.unwrapSmime,
  signPgp: pgp.signMessage as Crypto<typeof pgp.signMessage>,
  encryptPgp: pgp.encryptMessage as Crypto<typeof pgp.encryptMessage>,
  unwrapPgp: pgp.unwrapPgp,
};

/** Bytes that cross threads arrive as plain arrays of bytes. */
type Crypto<T extends (...args: never[]) => unknown> = (...args: Parameters<T>) => Promise<Uint8Array>;

export type MailCrypto = typeof mailCrypto;
