import type { MailDb } from "../mailDb";
import type { SecretStore } from "../secrets/secretStore";
import type { AutocryptHeader } from "./autocrypt";
import type { SmimeSigner } from "./cmsSignature";
import { isValidNow, KnownCertificates } from "./knownCertificates";
import { isUnexpired, type KnownPgpKeys } from "./knownPgpKeys";
import type { MailCrypto } from "./mailCrypto";
import type { PgpSecretKey } from "./pgpKeys";

/** A key that came with received mail. `verified` means that the mail's signature is valid and its signer trusted. */
export type HarvestMaterial =
  | { kind: "smime-cert"; email: string; pem: string; verified: boolean }
  | { kind: "autocrypt"; email: string; header: AutocryptHeader };

/** Finds keys and certificates, always fresh from the store. */
export class DesktopKeyring {
  private readonly certificates: KnownCertificates;

  constructor(
    private readonly db: MailDb,
    private readonly secrets: SecretStore,
    private readonly pgpKeys: KnownPgpKeys,
    private readonly onChange: () => void,
    private readonly crypto: Pick<MailCrypto, "certInfo" | "pgpKeyInfo" | "pgpCanEncrypt">,
  ) {
    this.certificates = new KnownCertificates(db, crypto);
  }

  /** The name of the secret that holds a certificate's private key. */
  smimeRef(fingerprint: string): string {
    return `smime:key:${fingerprint}`;
  }

  /** The name of the secret that holds an OpenPGP private key. */
  pgpRef(fingerprint: string): string {
    return `pgp:key:${fingerprint}`;
  }

  /** The fingerprints of the user's certificate and key for an address. The first account with the address decides. */
  identityFor(email: string): { smimeFp: string | null; pgpFp: string | null } {
    const identity = this.db
      .listAccounts()
      .flatMap(({ identities }) => identities)
      .find((candidate) => candidate.email.toLowerCase() === email.toLowerCase());
    return { smimeFp: identity?.smime?.fingerprint ?? null, pgpFp: identity?.pgp?.fingerprint ?? null };
  }

  /** The certificate and private key that sign mail from the address. */
  async smimeIdentity(email: string): Promise<SmimeSigner | null> {
    const own = this.db.certificatesFor(email).filter((c) => c.kind === "identity" && c.hasPrivateKey);
    const { smimeFp } = this.identityFor(email);
    const picked = own.find((c) => c.fingerprint === smimeFp) ?? own.find(isValidNow);
    const keyPem = picked && this.secrets.get(this.smimeRef(picked.fingerprint));
    if (!keyPem) return null;
    const chain = this.db.listCertificates("ca").filter((ca) => ca.subject === picked.issuer);
    return { certPem: picked.pem, keyPem, chainPems: chain.map(({ pem }) => pem) };
  }

  /** Expired certificates included, so that old mail still opens. */
  async smimeDecryptionKeys(): Promise<string[]> {
    return this.db.listCertificates("identity").flatMap((certificate) => {
      const keyPem = certificate.hasPrivateKey && this.secrets.get(this.smimeRef(certificate.fingerprint));
      return keyPem ? [keyPem] : [];
    });
  }

  async smimeCertsFor(emails: string[]): Promise<Map<string, string>> {
    const found = new Map<string, string>();
    for (const email of emails.map((address) => address.toLowerCase())) {
      const [best] = await this.certificates.encryptionCertificatesFor(email);
      if (best) found.set(email, best.pem);
    }
    return found;
  }

  async smimeTrustedPems(): Promise<string[]> {
    return [...this.db.listCertificates("ca"), ...this.db.listCertificates("identity")].map(({ pem }) => pem);
  }

  /** Certificates that the user signs with at the address, which need not name it. */
  smimeOwnPems(email: string): string[] {
    return this.db
      .certificatesFor(email)
      .filter(({ kind }) => kind === "identity")
      .map(({ pem }) => pem);
  }

  pgpPrivate(fingerprint: string): PgpSecretKey | null {
    return this.secrets.getJson<PgpSecretKey>(this.pgpRef(fingerprint));
  }

  async pgpSigner(email: string): Promise<PgpSecretKey | null> {
    const own = this.db.pgpKeysFor(email).filter((key) => key.hasPrivate && isUnexpired(key));
    const { pgpFp } = this.identityFor(email);
    const picked = own.find((key) => key.fingerprint === pgpFp) ?? own[0];
    const secret = picked ? this.pgpPrivate(picked.fingerprint) : null;
    return secret && { ...secret, publicArmored: picked!.publicArmored };
  }

  async pgpDecryptionKeys(): Promise<PgpSecretKey[]> {
    return this.db
      .listPgpKeys()
      .filter((key) => key.hasPrivate)
      .flatMap((key) => this.pgpPrivate(key.fingerprint) ?? []);
  }

  /** One key per address, to encrypt to. */
  async pgpPublicKeysFor(emails: string[]): Promise<Map<string, string[]>> {
    const found = new Map<string, string[]>();
    for (const email of emails.map((address) => address.toLowerCase())) {
      for (const { publicArmored } of this.pgpKeys.encryptionKeysFor(email)) {
        if (!(await this.crypto.pgpCanEncrypt(publicArmored))) continue;
        found.set(email, [publicArmored]);
        break;
      }
    }
    return found;
  }

  /** The keys whose signatures count for an address. */
  async pgpVerificationKeysFor(email: string): Promise<string[]> {
    return this.pgpKeys.confirmedKeysFor(email).map((key) => key.publicArmored);
  }

  /** Stores a key that came with mail, unless a better one is known. */
  async onHarvest(material: HarvestMaterial): Promise<void> {
    const email = material.email.toLowerCase();
    const isNew =
      material.kind === "smime-cert"
        ? await this.certificates.storeSigner(email, material.pem, material.verified)
        : await this.pgpKeys.storeReceivedKey(await this.crypto.pgpKeyInfo(material.header.keyData), email);
    if (isNew) this.onChange();
  }
}
