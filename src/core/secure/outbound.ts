import { CodedError, Refusal } from "../../common/codedError";
import type { SecureOptions } from "../../common/records/drafts";
import type { MethodCapability, SecureCapabilities } from "../../common/records/security";
import type { DesktopKeyring } from "./keyRing";
import type { MailCrypto } from "./mailCrypto";

/** Signs a message, encrypts it, or both. */
type Protect = (raw: Uint8Array) => Promise<Uint8Array>;

interface WantedKeys {
  sign: boolean;
  sender: string;
  /** The addresses to encrypt to; when empty, the message is not encrypted. */
  encryptTo: string[];
}

/**
 * Finds the keys for the protection that a draft asks for, and returns the function that applies it. Fails if a key is
 * missing. Every recipient can see who else a message is encrypted to, so blind recipients need one of their own.
 * `keyring` holds the keys and certificates for mail, the user's and other people's; it isn't the desktop's keyring.
 */
export async function findProtection(
  secure: SecureOptions | null,
  identityEmail: string,
  recipients: string[],
  keyring: DesktopKeyring,
  crypto: MailCrypto,
): Promise<Protect> {
  if (!secure || secure.mode === "none" || !(secure.sign || secure.encrypt)) return async (raw) => raw;
  const { mode, sign, encrypt } = secure;
  const sender = identityEmail.toLowerCase();
  const encryptTo = encrypt ? uniqueAddresses([...recipients, sender]) : [];
  const find = mode === "smime" ? findSmime : findPgp;
  return find({ sign, sender, encryptTo }, keyring, crypto);
}

async function findSmime(
  { sign, sender, encryptTo }: WantedKeys,
  keyring: DesktopKeyring,
  crypto: MailCrypto,
): Promise<Protect> {
  const signer = sign ? await keyring.smimeIdentity(sender) : null;
  if (sign && !signer) throw new Refusal("smime-no-identity");
  const found = await keyring.smimeCertsFor(encryptTo);
  const certificates = requireKeys(encryptTo, found, "smime-missing-certificates");
  return async (raw) => {
    const signed = signer ? await crypto.signSmime(raw, signer) : raw;
    return certificates.length > 0 ? crypto.encryptSmime(signed, certificates) : signed;
  };
}

async function findPgp(
  { sign, sender, encryptTo }: WantedKeys,
  keyring: DesktopKeyring,
  crypto: MailCrypto,
): Promise<Protect> {
  const signer = sign ? await keyring.pgpSigner(sender) : null;
  if (sign && !signer) throw new Refusal("pgp-no-identity");
  const keys = requireKeys(encryptTo, await keyring.pgpPublicKeysFor(encryptTo), "pgp-missing-keys").flat();
  return async (raw) => {
    if (keys.length > 0) return crypto.encryptPgp(raw, keys, signer);
    return signer ? crypto.signPgp(raw, signer) : raw;
  };
}

function requireKeys<T>(encryptTo: string[], found: Map<string, T>, code: string): T[] {
  const missing = encryptTo.filter((email) => !found.has(email));
  if (missing.length > 0) throw new CodedError(code, `${code}:${missing.join(",")}`, missing.join(", "));
  return [...found.values()];
}

/** For S/MIME and OpenPGP: whether the sender has a key to sign with, and which recipients have none to encrypt to. */
export async function recipientCapabilities(
  identityEmail: string,
  recipients: string[],
  keyring: DesktopKeyring,
): Promise<SecureCapabilities> {
  const emails = uniqueAddresses(recipients);
  const [certificate, certificates, key, keys] = await Promise.all([
    keyring.smimeIdentity(identityEmail.toLowerCase()),
    keyring.smimeCertsFor(emails),
    keyring.pgpSigner(identityEmail.toLowerCase()),
    keyring.pgpPublicKeysFor(emails),
  ]);
  const capability = (identity: unknown, found: Map<string, unknown>): MethodCapability => {
    const missing = emails.filter((email) => !found.has(email));
    return { identity: identity !== null, ready: emails.length > 0 && missing.length === 0, missing };
  };
  return { smime: capability(certificate, certificates), pgp: capability(key, keys) };
}

function uniqueAddresses(addresses: string[]): string[] {
  return [...new Set(addresses.filter((address) => address !== "").map((address) => address.toLowerCase()))];
}
