import type { Certificate, PgpKey, PgpTrust } from "../../common/records/keys";
import { bool, boolToInt, json, nullableStr, parse, type Row, str } from "../store/rows";
import type { Store } from "../store/store";
import { upsertRow } from "../store/writeRow";

function rowToCertificate(row: Row): Certificate {
  return {
    fingerprint: str(row.fingerprint),
    kind: str(row.kind) as Certificate["kind"],
    email: nullableStr(row.email),
    subject: str(row.subject),
    issuer: str(row.issuer),
    notBefore: str(row.not_before),
    notAfter: str(row.not_after),
    pem: str(row.pem),
    source: str(row.source) as Certificate["source"],
    hasPrivateKey: bool(row.has_private),
    createdAt: str(row.created_at),
  };
}

/** Storing a certificate again must not clear the mark that its private key is stored here. */
export function upsertCertificate(store: Store, certificate: Certificate): void {
  const { fingerprint, hasPrivateKey } = certificate;
  const row = {
    fingerprint,
    kind: certificate.kind,
    email: certificate.email?.toLowerCase() ?? null,
    subject: certificate.subject,
    issuer: certificate.issuer,
    not_before: certificate.notBefore,
    not_after: certificate.notAfter,
    pem: certificate.pem,
    source: certificate.source,
    has_private: boolToInt(hasPrivateKey || getCertificate(store, fingerprint)?.hasPrivateKey),
    created_at: certificate.createdAt,
  };
  upsertRow(store, "certificates", row, { key: ["fingerprint"], writeOnce: ["created_at"] });
}

export function getCertificate(store: Store, fingerprint: string): Certificate | null {
  const row = store.stmt("SELECT * FROM certificates WHERE fingerprint = ?").get(fingerprint);
  return row ? rowToCertificate(row) : null;
}

export function listCertificates(store: Store, kind?: Certificate["kind"]): Certificate[] {
  const certificates = store
    .stmt("SELECT * FROM certificates ORDER BY kind, email, not_after DESC")
    .all()
    .map(rowToCertificate);
  return kind === undefined ? certificates : certificates.filter((certificate) => certificate.kind === kind);
}

/**
 * Certificates for the address, latest expiry first. One of the user's own can serve several of their
 * addresses: it is stored under the last one, and the others are bound to it.
 */
export function certificatesFor(store: Store, address: string): Certificate[] {
  return store
    .stmt(
      `SELECT * FROM certificates WHERE kind IN ('identity', 'contact') AND (email = ? OR fingerprint IN (
         SELECT value ->> '$.smime.fingerprint' FROM accounts, json_each(identities_json)
         WHERE lower(value ->> '$.email') = ?))
       ORDER BY not_after DESC`,
    )
    .all(address.toLowerCase(), address.toLowerCase())
    .map(rowToCertificate);
}

export function deleteCertificate(store: Store, fingerprint: string): void {
  store.stmt("DELETE FROM certificates WHERE fingerprint = ?").run(fingerprint);
}

function rowToPgpKey(row: Row): PgpKey {
  return {
    fingerprint: str(row.fingerprint),
    keyId: str(row.key_id),
    emails: parse<string[]>(row.emails_json, []),
    name: str(row.name),
    publicArmored: str(row.public_armored),
    hasPrivate: bool(row.has_private),
    trust: str(row.trust) as PgpTrust,
    algorithm: str(row.algorithm),
    created: str(row.created),
    expires: nullableStr(row.expires),
    source: str(row.source) as PgpKey["source"],
    importedAt: str(row.imported_at),
  };
}

/** Storing a public key again must not clear the mark that its private key is stored here. */
export function upsertPgpKey(store: Store, key: PgpKey): void {
  const row = {
    fingerprint: key.fingerprint.toLowerCase(),
    key_id: key.keyId,
    emails_json: json(key.emails.map((email) => email.toLowerCase())),
    name: key.name,
    public_armored: key.publicArmored,
    has_private: boolToInt(key.hasPrivate || getPgpKey(store, key.fingerprint)?.hasPrivate),
    trust: key.trust,
    algorithm: key.algorithm,
    created: key.created,
    expires: key.expires,
    source: key.source,
    imported_at: key.importedAt,
  };
  upsertRow(store, "pgp_keys", row, { key: ["fingerprint"], writeOnce: ["imported_at"] });
}

export function getPgpKey(store: Store, fingerprint: string): PgpKey | null {
  const row = store.stmt("SELECT * FROM pgp_keys WHERE fingerprint = ?").get(fingerprint.toLowerCase());
  return row ? rowToPgpKey(row) : null;
}

/** The user's own keys first. */
const KEY_ORDER = "ORDER BY has_private DESC, name, imported_at";

export function listPgpKeys(store: Store): PgpKey[] {
  return store.stmt(`SELECT * FROM pgp_keys ${KEY_ORDER}`).all().map(rowToPgpKey);
}

/** Keys arrive with mail, thousands over the years, and hostile ones can be large, so only matching keys are read. */
export function pgpKeysFor(store: Store, address: string): PgpKey[] {
  return store
    .stmt(
      `SELECT * FROM pgp_keys
       WHERE EXISTS (SELECT 1 FROM json_each(emails_json) WHERE value = ?) ${KEY_ORDER}`,
    )
    .all(address.toLowerCase())
    .map(rowToPgpKey);
}

export function setPgpTrust(store: Store, fingerprint: string, trust: PgpTrust): void {
  store.stmt("UPDATE pgp_keys SET trust = ? WHERE fingerprint = ?").run(trust, fingerprint.toLowerCase());
}

export function deletePgpKey(store: Store, fingerprint: string): void {
  store.stmt("DELETE FROM pgp_keys WHERE fingerprint = ?").run(fingerprint.toLowerCase());
}
