import { findIdentity } from "../../common/identities";
import type { Account } from "../../common/records/accounts";
import type { DraftTracking, SecureOptions } from "../../common/records/drafts";
import type { SecurityOutcome } from "../../common/records/security";

type Encryption = SecurityOutcome["kind"];

/** How a message that is being answered, forwarded or reopened was encrypted. */
export const encryptionOf = (security?: SecurityOutcome | null): Encryption | null =>
  security?.encrypted ? security.kind : null;

/**
 * How mail from this address is signed and encrypted by default; null if the address has no key. With `encryptedBy`,
 * the letter is encrypted as long as the address has a key of either kind.
 */
export function defaultSecure(
  account: Account,
  email: string,
  encryptedBy: Encryption | null = null,
): SecureOptions | null {
  const identity = findIdentity(account, email);
  const modes = (["smime", "pgp"] as const).filter((mode) => identity?.[mode]?.fingerprint);
  const mode =
    modes.find((each) => each === encryptedBy) ??
    modes.find((each) => identity?.[each]?.encryptByDefault) ??
    modes[0];
  const binding = mode && identity?.[mode];
  if (!binding) return null;
  return { mode, sign: binding.signByDefault, encrypt: binding.encryptByDefault || encryptedBy !== null };
}

/**
 * Keeps a letter encrypted even if the address has no key. It then can't be sent or copied to the server until the user
 * chooses another sender or unticks Encrypt.
 */
export const encryptedSecureOptions = (account: Account, email: string, mode: Encryption): SecureOptions =>
  defaultSecure(account, email, mode) ?? { mode, sign: false, encrypt: true };

/** The protection of a letter that takes its text from another message. */
export function inheritedSecureOptions(
  account: Account,
  email: string,
  security?: SecurityOutcome | null,
): SecureOptions | null {
  if (security?.decrypted) return encryptedSecureOptions(account, email, security.kind);
  return defaultSecure(account, email, encryptionOf(security));
}

/** The default read tracking for the account's new letters. */
export function trackingDefaults({ tracking }: Account): DraftTracking {
  const { enabled, pixel, links, mdn } = tracking;
  return { pixel: enabled && pixel, links: enabled && links, mdn: enabled && mdn };
}
