import { CodedError, Refusal } from "../../common/codedError";
import type { SecureOptions } from "../../common/records/drafts";
import type { MethodCapability, SecureCapabilities } from "../../common/records/security";
import type { DesktopKeyring } from "./keyRing";
import type { MailCrypto } from "./mailCrypto";

/**
 * Signs and encrypts one message as its draft asks. Every recipient can see who else it is encrypted to, so
 * blind recipients need a message of their own. `keyring` holds the keys and certificates for mail, the user's and
 * other people's; it isn't the desktop's keyring.
 */
export async function protectOutbound(
  raw: Uint8Array,
  options: SecureOptions,
  identityEmail: string,
  recipients: string[],
  keyring: DesktopKeyring,
  crypto: MailCrypto,
): Promise<Uint8Array> {
  const { mode, sign, encrypt } = options;
  if (mode === "none" || (!sign && !encrypt)) return raw;
  const sender = identityEmail.toLowerCase();
  const encryptTo = encrypt ? uniqueAddresses([...recipients, sender]) : [];
  const protect = mode === "smime" ? protectSmime : protectPgp;
  return protect({ raw, sign, sender, encryptTo }, keyring, crypto);
}

interface ProtectionRequest {
  raw: Uint8Array;
  sign: boolean;
  sender: string;
  /** The addresses to encrypt to; when empty, the message is not encrypted. */
  encryptTo: string[];
}

async function protectSmime(
  { raw, sign, sender, encryptTo }: ProtectionRequest,
  keyring: DesktopKeyring,
  crypto: MailCrypto,
): Promise<Uint8Array> {
  const signer = sign ? await keyring.smimeIdentity(sender) : null;
  if (sign && !signer) throw new Refusal("smime-no-identity");
  const signed = signer ? await crypto.signSmime(raw, signer) : raw;
  if (encryptTo.length === 0) return signed;
  const certificates = requireKeys(
    encryptTo,
    await keyring.smimeCertsFor(encryptTo),
    "smime-missing-certificates",
  );
  return crypto.encryptSmime(signed, certificates);
}

async function protectPgp(
  { raw, sign, sender, encryptTo }: ProtectionRequest,
  keyring: DesktopKeyring,
  crypto: MailCrypto,
): Promise<Uint8Array> {
  const signer = sign ? await keyring.pgpSigner(sender) : null;
  if (sign && !signer) throw new Refusal("pgp-no-identity");
  if (encryptTo.length > 0) {
    const keys = requireKeys(encryptTo, await keyring.pgpPublicKeysFor(encryptTo), "pgp-missing-keys");
    return crypto.encryptPgp(raw, keys.flat(), signer);
  }
  return signer ? crypto.signPgp(raw, signer) : raw;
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
