import type { Certificate, PgpKey } from "./keys";
import type { UpdateStatus } from "./updates";

export type SignatureState = "none" | "valid" | "invalid" | "unknown-signer";

export interface MessageSigner {
  email: string;
  name: string;
  fingerprint: string;
}

export interface SurroundingText {
  before: string;
  after: string;
}

/** The verdict on a signed or encrypted message, stored beside its body. */
export interface SecurityOutcome {
  kind: "smime" | "pgp";
  signature: SignatureState;
  signer: MessageSigner | null;
  signedAt: string | null;
  encrypted: boolean;
  decrypted: boolean;
  /** Why a layer could not be read or trusted. */
  reason: string | null;
  /** The OpenPGP block was inside a plain-text body. */
  inline?: true;
  /** For inline OpenPGP: the text around a decrypted block, or null when there is none. Older verdicts lack it. */
  surroundings?: SurroundingText | null;
  /** When a decrypted message came to the server. Older verdicts lack it. */
  arrivedAt?: string;
  /** For decrypted S/MIME: the text may have been changed on its way. Older verdicts lack it. */
  mayBeAltered?: boolean;
  /** The text of such a message, which only the reader shows. Its body has no other content. */
  readerText?: string;
}

/** The certificate or key that an identity signs and decrypts with. */
export interface IdentityKeyBinding {
  fingerprint: string;
  signByDefault: boolean;
  encryptByDefault: boolean;
}

export interface MethodCapability {
  /** The sending address has a key of its own. */
  identity: boolean;
  /** There is a key for every recipient. */
  ready: boolean;
  missing: string[];
}

export interface SecureCapabilities {
  smime: MethodCapability;
  pgp: MethodCapability;
}

export interface PgpUserId {
  name: string;
  email: string;
}

export interface ImportedPgpKey extends PgpKey {
  /** Addresses that the key names, and that the user has yet to confirm. */
  undecided: string[];
}

/** A key found on the network, handed back unchanged to import it. */
export interface PgpLookupCandidate
  extends Pick<PgpKey, "fingerprint" | "keyId" | "algorithm" | "created" | "expires" | "publicArmored"> {
  /** The address it was looked up for. */
  email: string;
  source: "wkd" | "hkp";
  userIds: PgpUserId[];
}

export interface CertificateLists {
  identities: Certificate[];
  contacts: Certificate[];
  cas: Certificate[];
}

export interface LockState {
  locked: boolean;
  pinSet: boolean;
  /** Windows Hello can unlock the app. */
  helloAvailable: boolean;
  /** Whole seconds until a PIN is accepted again; 0 when it is accepted now. */
  retryAfter: number;
}

/** Everything the security settings show, read in one request. */
export interface SecuritySnapshot {
  lock: LockState;
  smime: CertificateLists;
  pgp: { keys: PgpKey[] };
  update: UpdateStatus;
  telemetry: { configured: boolean };
}
