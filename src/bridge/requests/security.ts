import type { Certificate, PgpKey, PgpTrust } from "../../common/records/keys";
import type {
  ImportedPgpKey,
  LockState,
  PgpLookupCandidate,
  SecureCapabilities,
  SecuritySnapshot,
} from "../../common/records/security";
import type { UpdateInstallResult, UpdateStatus } from "../../common/records/updates";

export interface SecurityRequests {
  /** The state of the app lock, certificates, keys and updates, for the security settings. */
  snapshot(): SecuritySnapshot;
  smimePickFile(): string | null;
  smimeImport(input: { identityEmail: string; path: string; password: string }): Certificate;
  smimeImportCa(): Certificate[];
  smimeRemove(fingerprint: string): void;
  pgpGenerate(input: { identityEmail: string; name: string; passphrase: string | null }): PgpKey;
  pgpImport(input: { armored?: string; passphrase?: string | null }): ImportedPgpKey[];
  pgpConfirm(fingerprint: string, emails: string[]): void;
  pgpExport(input: { fingerprint: string; includePrivate: boolean }): string | null;
  /** If a trusted key isn't confirmed for any address yet, returns it with the addresses to confirm. */
  pgpSetTrust(fingerprint: string, trust: PgpTrust): ImportedPgpKey | null;
  pgpRemove(fingerprint: string): void;
  pgpLookup(email: string): PgpLookupCandidate[];
  pgpImportCandidate(candidate: PgpLookupCandidate): PgpKey;
  capabilities(identityEmail: string, recipients: string[]): SecureCapabilities;
  /** Downloads the message again, to decrypt it and verify its signature. */
  reprocess(messageId: string): void;
  lockState(): LockState;
  lock(): void;
  unlockPin(pin: string): boolean;
  /** Unlocks with Windows Hello. */
  unlockHello(): boolean;
  setPin(input: { pin: string; current?: string }): void;
  clearPin(current: string): boolean;
  rendererError(report: { message?: string; stack?: string }): void;
  updateStatus(): UpdateStatus;
  updateCheck(): UpdateStatus;
  updateDownload(): UpdateStatus;
  /** While sent letters can still be undone, installs only with `sendNow`, which sends them first. */
  updateInstall(input: { sendNow: boolean }): UpdateInstallResult;
  updateLater(version: string): UpdateStatus;
}

export interface SecurityEvents {
  "lock:changed": { locked: boolean };
  "security:changed": Record<string, never>;
  "update:status": UpdateStatus;
}
