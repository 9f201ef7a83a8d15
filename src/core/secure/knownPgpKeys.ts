import type { Certificate, PgpKey, PgpTrust } from "../../common/records/keys";
import type { PgpUserId } from "../../common/records/security";
import type { MailDb } from "../mailDb";
import { certificateNames } from "./certificateNames";
import { toCertificate, toPgpKey } from "./keyRecords";
import type { MailCrypto } from "./mailCrypto";
import type { PgpKeyInfo } from "./pgpKeys";

/**
 * The trust levels that the user vouches for, best first: their own keys, and those whose owner they
 * confirmed.
 */
const CONFIRMED: PgpTrust[] = ["own", "trusted", "lookup"];

/** The grounds for believing that a key belongs to an address. */
export interface PgpGrounds extends Pick<PgpKey, "trust" | "source"> {
  /** The addresses that the user confirmed, out of all that the key may name. */
  emails: readonly string[];
  hasPrivate?: boolean;
}

/**
 * Decides which keys and certificates count for which address. No other code decides this or stores other
 * people's keys.
 *
 * Anybody can write any address into a key and send it in anybody's name. So a key counts for an address when
 * an authority has certified it or the user has confirmed it. A key that only a mail claims is accepted while
 * nothing else is known for the address. It never replaces an existing key, not even an expired one: that is
 * for the user to decide. A revoked key stays revoked, even if older copies turn up later.
 */
export class KnownKeys {
  private turn: Promise<unknown> = Promise.resolve();

  constructor(
    private readonly db: MailDb,
    private readonly crypto: Pick<MailCrypto, "certInfo" | "mergePgpKeys">,
  ) {}

  /** The keys to encrypt to, the best one first. */
  pgpKeysFor(email: string): PgpKey[] {
    const confirmed = this.confirmedPgpKeysFor(email);
    const known = this.db.pgpKeysFor(email);
    const isDecided = known.some(isConfirmed) || this.isOwnAddress(email);
    if (isDecided) return confirmed;
    const isDoubted = ({ trust }: PgpKey) => Number(trust === "unverified");
    return known.filter(isUsable).sort((a, b) => isDoubted(a) - isDoubted(b));
  }

  /** The keys whose signatures prove that a mail comes from the address. */
  confirmedPgpKeysFor(email: string): PgpKey[] {
    return this.db
      .pgpKeysFor(email)
      .filter((key) => isConfirmed(key) && isUsable(key))
      .sort(
        (a, b) =>
          Number(b.hasPrivate) - Number(a.hasPrivate) ||
          CONFIRMED.indexOf(a.trust) - CONFIRMED.indexOf(b.trust) ||
          b.importedAt.localeCompare(a.importedAt),
      );
  }

  /** Stores a key for the addresses that the user confirmed, keeping those confirmed earlier. */
  confirmPgpKey(info: PgpKeyInfo, { emails, ...grounds }: PgpGrounds): Promise<PgpKey> {
    return this.keep(info, (stored, merged) => {
      const key = { ...merged, ...grounds, hasPrivate: grounds.hasPrivate || merged.hasPrivate };
      const isSettled = emails.length > 0 || grounds.hasPrivate;
      if (!stored) return { ...key, emails: union(emails), trust: isSettled ? key.trust : "unverified" };
      // Addresses that were only claimed are not confirmed along with the rest.
      if (!isConfirmed(stored)) return isSettled ? { ...key, emails: union(emails) } : merged;
      const isBetter = CONFIRMED.indexOf(grounds.trust) < CONFIRMED.indexOf(stored.trust);
      const { hasPrivate } = key;
      return { ...(isBetter ? key : merged), hasPrivate, emails: union(stored.emails, emails) };
    });
  }

  /**
   * Stores a key that came with a mail from the address; true when it is new. If the address already has a
   * key, this one is unverified and isn't used until the user confirms it.
   */
  async claimPgpKey(info: PgpKeyInfo, email: string): Promise<boolean> {
    if (!info.userIds.some((id) => id.email === email)) return false;
    const isNew = !this.db.getPgpKey(info.fingerprint);
    if (isNew && this.isOwnAddress(email)) return false;
    await this.keep(info, (stored, merged) => {
      if (stored && isConfirmed(stored)) return merged;
      const emails = stored?.emails ?? [];
      const isFree = this.db.pgpKeysFor(email).length === 0 && !this.isOwnAddress(email);
      if (isFree) return { ...merged, emails: union(emails, [email]) };
      if (emails.length > 0) return merged;
      // The list of keys shows only addresses that count, so the name has to say whose key it claims to be.
      return { ...merged, emails, trust: "unverified", name: `${merged.name} <${email}>`.trim() };
    });
    return isNew;
  }

  /**
   * The addresses that importing a key doesn't confirm: the user has to say whether the key belongs to them.
   */
  undecidedAddresses({ fingerprint, userIds }: PgpKeyInfo): string[] {
    const named = namedAddresses(userIds);
    const stored = this.db.getPgpKey(fingerprint);
    const settled = stored && isConfirmed(stored) ? stored.emails : [];
    const open = named.filter((email) => !settled.includes(email));
    const isTaken = (email: string) =>
      this.db.pgpKeysFor(email).some((key) => key.fingerprint !== fingerprint);
    return named.length === 1 && !open.some(isTaken) ? [] : open;
  }

  /** The certificates to encrypt to, the best one first. */
  async certificatesFor(email: string): Promise<Certificate[]> {
    const trusted = this.db.listCertificates("ca").filter((authority) => authority.email === email);
    const known = [...this.db.certificatesFor(email), ...trusted];
    const proven = known.filter(({ source }) => source !== "unverified");
    const usable: Certificate[] = [];
    for (const certificate of proven.length > 0 ? proven : known) {
      const info = await this.crypto.certInfo(certificate.pem);
      const counts = certificate.kind === "identity" || certificateNames(info, email);
      if (counts && info.canEncrypt && isValidNow(certificate)) usable.push(certificate);
    }
    // Among the user's own certificates, only those whose private key is stored here can decrypt the mail.
    return usable.sort((a, b) => Number(b.hasPrivateKey) - Number(a.hasPrivateKey));
  }

  /** Stores the certificate that a mail from the address was signed with. True when it is new. */
  async keepSigner(email: string, pem: string, isProven: boolean): Promise<boolean> {
    const info = await this.crypto.certInfo(pem);
    if (!certificateNames(info, email)) return false;
    const stored = this.db.getCertificate(info.fingerprint);
    if (stored) {
      // Mail can also be encrypted to people whose authority only the user trusts.
      if (stored.kind === "ca" && !stored.email) this.db.upsertCertificate({ ...stored, email });
      else if (isProven && stored.source === "unverified")
        this.db.upsertCertificate({ ...stored, source: "harvest" });
      return false;
    }
    const known = this.db.certificatesFor(email);
    if (known.some(({ kind }) => kind === "identity")) return false;
    if (!isProven && (known.length > 0 || this.isOwnAddress(email))) return false;
    const source = isProven ? "harvest" : "unverified";
    this.db.upsertCertificate(toCertificate(info, { kind: "contact", email, source, hasPrivateKey: false }));
    return true;
  }

  /** Merges a key with its stored copy and stores the result. One at a time, so that no update is lost. */
  private keep(info: PgpKeyInfo, decide: (stored: PgpKey | null, merged: PgpKey) => PgpKey): Promise<PgpKey> {
    const kept = this.turn.then(async () => {
      const copy = this.db.getPgpKey(info.fingerprint);
      const whole = copy ? await this.crypto.mergePgpKeys(copy.publicArmored, info.publicArmored) : info;
      // The user may have changed or removed it meanwhile.
      const stored = this.db.getPgpKey(info.fingerprint);
      const fresh = toPgpKey(whole, { hasPrivate: false, trust: "autocrypt", source: "autocrypt" });
      const { emails, hasPrivate, trust, source, importedAt } = stored ?? fresh;
      const key = decide(stored, { ...fresh, emails, hasPrivate, trust, source, importedAt });
      this.db.upsertPgpKey(key);
      return key;
    });
    this.turn = kept.catch(() => undefined);
    return kept;
  }

  /**
   * Outgoing mail is also encrypted to the user's own address, so a key from received mail must never count
   * for it.
   */
  private isOwnAddress(email: string): boolean {
    return identityAddresses(this.db).includes(email);
  }
}

/** The addresses that can have a key of the user's own, in lower case. */
export function identityAddresses(db: MailDb): string[] {
  return db.listAccounts().flatMap(({ identities }) => identities.map(({ email }) => email.toLowerCase()));
}

/** A user id can also be a name without an address. */
export function namedAddresses(userIds: PgpUserId[]): string[] {
  return union(userIds.map(({ email }) => email).filter((email) => email.includes("@")));
}

const isConfirmed = ({ trust }: PgpKey) => CONFIRMED.includes(trust);

export const isUsable = ({ expires }: PgpKey) => expires === null || expires >= new Date().toISOString();

export function isValidNow({ notBefore, notAfter }: Pick<Certificate, "notBefore" | "notAfter">): boolean {
  const now = new Date().toISOString();
  return notBefore <= now && now <= notAfter;
}

const union = (...lists: (readonly string[])[]) => [...new Set(lists.flat())];
