import type { PgpKey, PgpTrust } from "../../common/records/keys";
import type { PgpUserId } from "../../common/records/security";
import { SerialQueue } from "../../common/serialQueue";
import type { MailDb } from "../mailDb";
import { identityAddresses } from "./identityAddresses";
import { toPgpKey } from "./keyRecords";
import type { MailCrypto } from "./mailCrypto";
import type { PgpKeyInfo } from "./pgpKeys";

/**
 * The trust levels that the user vouches for, best first: their own keys, those whose owner they confirmed, and those
 * that they picked from the results of a key search.
 */
const CONFIRMED: PgpTrust[] = ["own", "trusted", "lookup"];

/** Why the user believes that a key belongs to an address. */
export interface KeyEvidence extends Pick<PgpKey, "trust" | "source"> {
  /** The addresses that the user confirmed, out of all that the key may name. */
  emails: readonly string[];
  hasPrivate?: boolean;
}

/**
 * Decides which OpenPGP keys count for which address. No other code decides this or stores other people's keys.
 *
 * Anybody can write any address into a key and send it in anybody's name. So a key counts for an address when the
 * user has confirmed it. A key that only a mail claims is accepted while nothing else is known for the address. It
 * never replaces an existing key, not even an expired one: that is for the user to decide. A revoked key stays
 * revoked, even if older copies turn up later.
 */
export class KnownPgpKeys {
  private readonly writes = new SerialQueue();

  constructor(
    private readonly db: MailDb,
    private readonly crypto: Pick<MailCrypto, "mergePgpKeys">,
  ) {}

  /** The keys to encrypt to, the best one first. */
  encryptionKeysFor(email: string): PgpKey[] {
    const known = this.db.pgpKeysFor(email);
    if (known.some(isConfirmed) || this.isOwnAddress(email)) return this.confirmedKeysFor(email);
    const rank = ({ trust }: PgpKey) => Number(trust === "unverified");
    return known.filter(isUnexpired).sort((a, b) => rank(a) - rank(b));
  }

  /** The keys whose signatures prove that a mail comes from the address. */
  confirmedKeysFor(email: string): PgpKey[] {
    return this.db
      .pgpKeysFor(email)
      .filter((key) => isConfirmed(key) && isUnexpired(key))
      .sort(
        (a, b) =>
          Number(b.hasPrivate) - Number(a.hasPrivate) ||
          CONFIRMED.indexOf(a.trust) - CONFIRMED.indexOf(b.trust) ||
          b.importedAt.localeCompare(a.importedAt),
      );
  }

  /** The addresses in a key that importing it doesn't confirm. The user is asked which of them to accept. */
  unconfirmedAddresses({ fingerprint, userIds }: PgpKeyInfo): string[] {
    const named = namedAddresses(userIds);
    const stored = this.db.getPgpKey(fingerprint);
    const confirmed = stored && isConfirmed(stored) ? stored.emails : [];
    const unconfirmed = named.filter((email) => !confirmed.includes(email));
    const hasOtherKey = (email: string) =>
      this.db.pgpKeysFor(email).some((key) => key.fingerprint !== fingerprint);
    return named.length === 1 && !unconfirmed.some(hasOtherKey) ? [] : unconfirmed;
  }

  /** Stores a key for the addresses that the user confirmed, keeping those confirmed earlier. */
  storeConfirmedKey(info: PgpKeyInfo, evidence: KeyEvidence): Promise<PgpKey> {
    return this.mergeAndStore(info, (stored, merged) => withConfirmation(stored, merged, evidence));
  }

  /**
   * Stores a key that came with a mail from the address; true when it is new. If the address already has a key,
   * this one is unverified and isn't used until the user confirms it.
   */
  async storeReceivedKey(info: PgpKeyInfo, email: string): Promise<boolean> {
    if (!info.userIds.some((id) => id.email === email)) return false;
    const isNew = !this.db.getPgpKey(info.fingerprint);
    if (isNew && this.isOwnAddress(email)) return false;
    await this.mergeAndStore(info, (stored, merged) => {
      const isFirstKey = this.db.pgpKeysFor(email).length === 0 && !this.isOwnAddress(email);
      return withClaim(stored, merged, email, isFirstKey);
    });
    return isNew;
  }

  /** One at a time, so that no update is lost. */
  private mergeAndStore(
    info: PgpKeyInfo,
    buildKey: (stored: PgpKey | null, merged: PgpKey) => PgpKey,
  ): Promise<PgpKey> {
    return this.writes.run(async () => {
      const storedBefore = this.db.getPgpKey(info.fingerprint);
      const mergedInfo = storedBefore
        ? await this.crypto.mergePgpKeys(storedBefore.publicArmored, info.publicArmored)
        : info;
      // The user may have changed or removed it meanwhile.
      const stored = this.db.getPgpKey(info.fingerprint);
      const fresh = toPgpKey(mergedInfo, { hasPrivate: false, trust: "autocrypt", source: "autocrypt" });
      const { emails, hasPrivate, trust, source, importedAt } = stored ?? fresh;
      const key = buildKey(stored, { ...fresh, emails, hasPrivate, trust, source, importedAt });
      this.db.upsertPgpKey(key);
      return key;
    });
  }

  /** Outgoing mail is also encrypted to the user's own address, so a key from received mail must never count for it. */
  private isOwnAddress(email: string): boolean {
    return identityAddresses(this.db).includes(email);
  }
}

/** The key after the user confirmed it for `evidence.emails`. */
function withConfirmation(stored: PgpKey | null, merged: PgpKey, evidence: KeyEvidence): PgpKey {
  const { emails, trust, source } = evidence;
  const hasPrivate = evidence.hasPrivate || merged.hasPrivate;
  if (stored && isConfirmed(stored)) {
    const isBetter = CONFIRMED.indexOf(trust) < CONFIRMED.indexOf(stored.trust);
    return {
      ...merged,
      ...(isBetter && { trust, source }),
      hasPrivate,
      emails: union(stored.emails, emails),
    };
  }
  // Addresses that were only claimed are not confirmed along with the rest.
  if (emails.length > 0 || evidence.hasPrivate)
    return { ...merged, trust, source, hasPrivate, emails: union(emails) };
  return stored ? merged : { ...merged, source, trust: "unverified", emails: [] };
}

/** The key after a mail claimed that it belongs to `email`. */
function withClaim(stored: PgpKey | null, merged: PgpKey, email: string, isFirstKey: boolean): PgpKey {
  if (stored && isConfirmed(stored)) return merged;
  const emails = stored?.emails ?? [];
  if (isFirstKey) return { ...merged, emails: union(emails, [email]) };
  if (emails.length > 0) return merged;
  // The list of keys shows only addresses that count, so the name has to say whose key it claims to be.
  return { ...merged, emails, trust: "unverified", name: `${merged.name} <${email}>`.trim() };
}

/** A user id can also be a name without an address. */
export function namedAddresses(userIds: PgpUserId[]): string[] {
  return union(userIds.map(({ email }) => email).filter((email) => email.includes("@")));
}

const isConfirmed = ({ trust }: PgpKey) => CONFIRMED.includes(trust);

export const isUnexpired = ({ expires }: PgpKey) => expires === null || expires >= new Date().toISOString();

const union = (...lists: (readonly string[])[]) => [...new Set(lists.flat())];
