import type { Account } from "../../common/records/accounts";
import type { Certificate, PgpKey } from "../../common/records/keys";

/** What secure mail needs of the mail store. */
export interface KeyStore {
  listAccounts(): Account[];
  upsertAccount(account: Account): unknown;
  listCertificates(kind?: Certificate["kind"]): Certificate[];
  getCertificate(fingerprint: string): Certificate | null;
  certificatesFor(email: string): Certificate[];
  upsertCertificate(certificate: Certificate): void;
  deleteCertificate(fingerprint: string): void;
  listPgpKeys(): PgpKey[];
  getPgpKey(fingerprint: string): PgpKey | null;
  pgpKeysFor(email: string): PgpKey[];
  upsertPgpKey(key: PgpKey): void;
  setPgpTrust(fingerprint: string, trust: PgpKey["trust"]): void;
  deletePgpKey(fingerprint: string): void;
}

/** What secure mail needs of the secret store. */
export interface KeySecrets {
  get(ref: string): string | null;
  set(ref: string, value: string): void;
  getJson<T>(ref: string): T | null;
  setJson(ref: string, value: unknown): void;
  delete(ref: string): void;
}
