import { readFileSync } from "node:fs";
import { Refusal } from "../../common/codedError";
import type { Identity } from "../../common/records/accounts";
import type { Draft } from "../../common/records/drafts";
import type { Certificate, PgpKey, PgpTrust } from "../../common/records/keys";
import type {
  CertificateLists,
  ImportedPgpKey,
  PgpLookupCandidate,
  SecureCapabilities,
} from "../../common/records/security";
import type { MailDb } from "../mailDb";
import type { SecretStore } from "../secrets/secretStore";
import { asBuffer } from "./entity";
import { identityAddresses } from "./identityAddresses";
import { type InboundContext, type UnwrappedMessage, unwrapInbound } from "./inbound";
import { isIssuedTo } from "./isIssuedTo";
import { lookupKey } from "./keyLookup";
import { toAuthority, toCertificate } from "./keyRecords";
import { DesktopKeyring } from "./keyRing";
import { KnownPgpKeys, namedAddresses } from "./knownPgpKeys";
import type { MailCrypto } from "./mailCrypto";
import { findProtection, recipientCapabilities } from "./outbound";
import type { ParsedPgpKey } from "./pgpKeys";

/** Lets the sync workers decrypt and verify received mail. */
export interface UnwrapHook {
  /** Null for mail that is neither signed nor encrypted. */
  unwrap(raw: Uint8Array, context: InboundContext): Promise<UnwrappedMessage | null>;
}

/** Signs, encrypts, verifies and decrypts mail, and manages the keys for it. */
export class SecurityService {
  /** The keys and certificates for mail, the user's and other people's. It isn't the desktop's keyring. */
  readonly keyring: DesktopKeyring;
  readonly unwrapHook: UnwrapHook;
  private readonly pgpKeys: KnownPgpKeys;

  constructor(
    private readonly db: MailDb,
    private readonly secrets: SecretStore,
    private readonly onChange: () => void,
    private readonly crypto: MailCrypto,
  ) {
    this.pgpKeys = new KnownPgpKeys(db, crypto);
    this.keyring = new DesktopKeyring(db, secrets, this.pgpKeys, onChange, crypto);
    this.unwrapHook = { unwrap: (raw, context) => unwrapInbound(raw, this.keyring, context, crypto) };
  }

  /** Protects a built message for the given recipients; unchanged when its draft asks for no protection. */
  async protect(
    raw: Uint8Array,
    draft: Pick<Draft, "secure" | "identityEmail">,
    recipients: string[],
  ): Promise<Buffer> {
    const protect = await this.findProtection(draft, recipients);
    return asBuffer(await protect(raw));
  }

  /** Fails if a key is missing that mail to these recipients needs. */
  findProtection({ secure, identityEmail }: Pick<Draft, "secure" | "identityEmail">, recipients: string[]) {
    return findProtection(secure, identityEmail, recipients, this.keyring, this.crypto);
  }

  capabilities(identityEmail: string, recipients: string[]): Promise<SecureCapabilities> {
    return recipientCapabilities(identityEmail, recipients, this.keyring);
  }

  listCertificates(): CertificateLists {
    return {
      identities: this.db.listCertificates("identity"),
      contacts: this.db.listCertificates("contact"),
      cas: this.db.listCertificates("ca"),
    };
  }

  async importPkcs12(path: string, password: string, identityEmail: string): Promise<Certificate> {
    const { info, keyPem, chainPems } = await this.crypto.readPkcs12(readFileSync(path), password);
    const email = identityEmail.toLowerCase();
    if (info.emails.length > 0 && !isIssuedTo(info, email)) {
      throw new Refusal("cert-email-mismatch", info.emails.join(","));
    }
    this.secrets.set(this.keyring.smimeRef(info.fingerprint), keyPem);
    const certificate = toCertificate(info, {
      kind: "identity",
      email,
      source: "import",
      hasPrivateKey: true,
    });
    this.db.upsertCertificate(certificate);
    for (const issuer of await Promise.all(chainPems.map((pem) => this.crypto.certInfo(pem)))) {
      if (issuer.isCa && !this.db.getCertificate(issuer.fingerprint)) {
        this.db.upsertCertificate(toAuthority(issuer, "import"));
      }
    }
    this.bindIdentity(email, "smime", info.fingerprint);
    this.onChange();
    return certificate;
  }

  async importCa(path: string): Promise<Certificate[]> {
    const authorities: Certificate[] = [];
    for (const info of await this.crypto.parseCertificates(readFileSync(path))) {
      const stored = this.db.getCertificate(info.fingerprint);
      // A bundle may hold the user's own certificate, which must stay usable for signing.
      if (stored?.kind === "identity") continue;
      // Mail can still be encrypted to people who made their own certificate.
      authorities.push({ ...toAuthority(info, "manual"), email: stored?.email ?? null });
    }
    for (const authority of authorities) this.db.upsertCertificate(authority);
    if (authorities.length > 0) this.onChange();
    return authorities;
  }

  removeCertificate(fingerprint: string): void {
    this.db.deleteCertificate(fingerprint);
    this.secrets.delete(this.keyring.smimeRef(fingerprint));
    this.unbind("smime", fingerprint);
    this.onChange();
  }

  listPgpKeys(): PgpKey[] {
    return this.db.listPgpKeys();
  }

  async generatePgp(identityEmail: string, name: string, passphrase: string | null): Promise<PgpKey> {
    const email = identityEmail.toLowerCase();
    const { info, privateArmored } = await this.crypto.generatePgpKey({ name, email, passphrase });
    this.secrets.setJson(this.keyring.pgpRef(info.fingerprint), { privateArmored, passphrase });
    const key = await this.pgpKeys.storeConfirmedKey(info, {
      hasPrivate: true,
      trust: "own",
      source: "generate",
      emails: [email],
    });
    this.bindIdentity(email, "pgp", key.fingerprint);
    this.onChange();
    return key;
  }

  /** The text of a key file, which may hold bare packets. */
  readPgpFile(file: Uint8Array): Promise<string> {
    return this.crypto.armorPgpKeyFile(file);
  }

  /** Each key counts only for the addresses that are beyond doubt; `confirmPgpAddresses` adds others. */
  async importPgp(armored: string, passphrase: string | null): Promise<ImportedPgpKey[]> {
    const parsedKeys = await this.crypto.readPgpKeys(armored);
    if (parsedKeys.length === 0) throw new Refusal("no-keys");
    const imported: ImportedPgpKey[] = [];
    for (const key of parsedKeys) imported.push(await this.importKey(key, passphrase));
    this.onChange();
    return imported;
  }

  /** The user says that an imported key belongs to these addresses, which it names itself. */
  async confirmPgpAddresses(fingerprint: string, emails: string[]): Promise<void> {
    const stored = this.db.getPgpKey(fingerprint);
    if (!stored) return;
    const info = await this.crypto.pgpKeyInfo(stored.publicArmored);
    const confirmed = namedAddresses(info.userIds).filter((email) => emails.includes(email));
    await this.pgpKeys.storeConfirmedKey(info, { trust: "trusted", source: "import", emails: confirmed });
    this.onChange();
  }

  exportPgp(fingerprint: string, includePrivate: boolean): string | null {
    const key = this.db.getPgpKey(fingerprint);
    if (!key) return null;
    return includePrivate
      ? (this.keyring.pgpPrivate(key.fingerprint)?.privateArmored ?? null)
      : key.publicArmored;
  }

  /**
   * For a trusted key that counts for no address yet, also returns the addresses that the user can confirm.
   */
  async setPgpTrust(fingerprint: string, trust: PgpTrust): Promise<ImportedPgpKey | null> {
    this.db.setPgpTrust(fingerprint, trust);
    this.onChange();
    const key = this.db.getPgpKey(fingerprint);
    if (!key || trust !== "trusted" || key.emails.length > 0) return null;
    const { userIds } = await this.crypto.pgpKeyInfo(key.publicArmored);
    return { ...key, undecided: namedAddresses(userIds) };
  }

  removePgp(fingerprint: string): void {
    this.db.deletePgpKey(fingerprint);
    this.secrets.delete(this.keyring.pgpRef(fingerprint));
    this.unbind("pgp", fingerprint);
    this.onChange();
  }

  async lookupPgp(email: string): Promise<PgpLookupCandidate[]> {
    const found = await lookupKey(email, this.crypto.pgpKeyInfo);
    return found.map(({ source, info: { isPrivate: _, ...info } }) => ({
      email: email.toLowerCase(),
      source,
      ...info,
    }));
  }

  /** The user compared its fingerprint for one address; the key's other addresses stay unconfirmed. */
  async importCandidate({ email, source, fingerprint, publicArmored }: PgpLookupCandidate): Promise<PgpKey> {
    const info = await this.crypto.pgpKeyInfo(publicArmored);
    if (info.fingerprint !== fingerprint) throw new Refusal("fingerprint-mismatch");
    const key = await this.pgpKeys.storeConfirmedKey(info, { trust: "lookup", source, emails: [email] });
    this.onChange();
    return key;
  }

  /** Binds the key in every account with the address; the identity's sign and encrypt defaults are kept. */
  bindIdentity(email: string, method: "smime" | "pgp", fingerprint: string): void {
    this.rewriteIdentities(
      (identity) => identity.email.toLowerCase() === email.toLowerCase(),
      (identity) => ({
        ...identity,
        [method]: {
          fingerprint,
          signByDefault: identity[method]?.signByDefault ?? true,
          encryptByDefault: identity[method]?.encryptByDefault ?? false,
        },
      }),
    );
  }

  unbind(method: "smime" | "pgp", fingerprint: string): void {
    this.rewriteIdentities(
      (identity) => identity[method]?.fingerprint === fingerprint,
      (identity) => ({ ...identity, [method]: null }),
    );
  }

  private async importKey(
    { info, privateArmored }: ParsedPgpKey,
    passphrase: string | null,
  ): Promise<ImportedPgpKey> {
    const hasPrivate = privateArmored !== null;
    if (hasPrivate && !(await this.crypto.checkPgpPassphrase(privateArmored, passphrase))) {
      throw new Refusal("bad-passphrase");
    }
    const ownAddresses = hasPrivate ? identityAddresses(this.db) : [];
    // If the key has only one address, importing it confirms that, unless another key is known for the address.
    const undecided = this.pgpKeys
      .unconfirmedAddresses(info)
      .filter((email) => !ownAddresses.includes(email));
    const emails = namedAddresses(info.userIds).filter((email) => !undecided.includes(email));
    const trust = hasPrivate ? "own" : "trusted";
    if (hasPrivate) {
      this.secrets.setJson(this.keyring.pgpRef(info.fingerprint), { privateArmored, passphrase });
    }
    const key = await this.pgpKeys.storeConfirmedKey(info, { hasPrivate, trust, source: "import", emails });
    const addresses = emails.filter((email) => ownAddresses.includes(email));
    for (const [at, email] of addresses.entries()) {
      // The key's first address always switches to it; the others keep any key that they already have.
      if (at === 0 || !this.keyring.identityFor(email).pgpFp)
        this.bindIdentity(email, "pgp", key.fingerprint);
    }
    return { ...key, undecided };
  }

  private rewriteIdentities(
    matches: (identity: Identity) => boolean,
    rewrite: (identity: Identity) => Identity,
  ): void {
    for (const account of this.db.listAccounts()) {
      if (!account.identities.some(matches)) continue;
      const identities = account.identities.map((identity) =>
        matches(identity) ? rewrite(identity) : identity,
      );
      this.db.upsertAccount({ ...account, identities });
    }
  }
}
