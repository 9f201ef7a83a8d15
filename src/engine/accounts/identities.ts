import { identityOf } from "../../common/identities";
import type { Account } from "../../common/records/accounts";
import type { DraftTracking, SecureOptions } from "../../common/records/drafts";
import type { SecurityOutcome } from "../../common/records/security";

type Encryption = SecurityOutcome["kind"];

/** The name that recipients see beside the sending address. */
export function senderName(account: Account, email: string): string {
  const identity = account.identities.find((known) => known.email === email) ?? account.identities[0];
  return identity?.name || account.displayName;
}

/** How the text of a letter was encrypted that is answered, passed on or taken up again. */
export const encryptionOf = (security?: SecurityOutcome | null): Encryption | null =>
  security?.encrypted ? security.kind : null;

/**
 * Whether mail from this address is signed and encrypted unless the user says otherwise. What was encrypted is not
 * passed on in the clear as long as the address has a key of either kind.
 */
export function defaultSecure(
  account: Account,
  email: string,
  encryptedBy: Encryption | null = null,
): SecureOptions | null {
  const identity = identityOf(account, email);
  const methods: Encryption[] = encryptedBy === "pgp" ? ["pgp", "smime"] : ["smime", "pgp"];
  for (const mode of methods) {
    const binding = identity?.[mode];
    if (!binding?.fingerprint) continue;
    return { mode, sign: binding.signByDefault, encrypt: binding.encryptByDefault || encryptedBy !== null };
  }
  return null;
}

/**
 * The same for a letter that has the text of another one. What was encrypted leaves in the clear only when the user
 * takes the encryption back, even if the address has no key.
 */
export function secureAsBefore(
  account: Account,
  email: string,
  security?: SecurityOutcome | null,
): SecureOptions | null {
  const secure = defaultSecure(account, email, encryptionOf(security));
  if (secure || !security?.decrypted) return secure;
  return { mode: security.kind, sign: false, encrypt: true };
}

/** The read tracking that new mail of the account starts with. */
export function trackingDefaults({ tracking }: Account): DraftTracking {
  const { enabled, pixel, links, mdn } = tracking;
  return { pixel: enabled && pixel, links: enabled && links, mdn: enabled && mdn };
}
