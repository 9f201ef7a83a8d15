import type { Certificate } from "../../common/records/keys";
import type { MailDb } from "../mailDb";
import { identityAddresses } from "./identityAddresses";
import { isIssuedTo } from "./isIssuedTo";
import { toCertificate } from "./keyRecords";
import type { MailCrypto } from "./mailCrypto";

/**
 * Decides which certificates count for which address. One that an authority has certified does; any other only
 * while nothing else is known for the address, since anybody can write any address into a certificate.
 */
export class KnownCertificates {
  constructor(
    private readonly db: MailDb,
    private readonly crypto: Pick<MailCrypto, "certInfo">,
  ) {}

  /** The certificates to encrypt to, the best one first. */
  async encryptionCertificatesFor(email: string): Promise<Certificate[]> {
    // The user may have imported a person's own certificate as an authority.
    const trusted = this.db.listCertificates("ca").filter((authority) => authority.email === email);
    const known = [...this.db.certificatesFor(email), ...trusted];
    const certified = known.filter(({ source }) => source !== "unverified");
    const usable: Certificate[] = [];
    for (const certificate of certified.length > 0 ? certified : known) {
      const info = await this.crypto.certInfo(certificate.pem);
      const isForAddress = certificate.kind === "identity" || isIssuedTo(info, email);
      if (isForAddress && info.canEncrypt && isValidNow(certificate)) usable.push(certificate);
    }
    // Among the user's own certificates, only those whose private key is stored here can decrypt the mail.
    return usable.sort((a, b) => Number(b.hasPrivateKey) - Number(a.hasPrivateKey));
  }

  /** Stores the certificate that a mail from the address was signed with. True when it is new. */
  async storeSigner(email: string, pem: string, isCertified: boolean): Promise<boolean> {
    const info = await this.crypto.certInfo(pem);
    if (!isIssuedTo(info, email)) return false;
    const stored = this.db.getCertificate(info.fingerprint);
    if (stored) {
      // A signer's own certificate, imported as an authority, is used for encryption once it has an address.
      if (stored.kind === "ca" && !stored.email) this.db.upsertCertificate({ ...stored, email });
      else if (isCertified && stored.source === "unverified")
        this.db.upsertCertificate({ ...stored, source: "harvest" });
      return false;
    }
    const known = this.db.certificatesFor(email);
    if (known.some(({ kind }) => kind === "identity")) return false;
    if (!isCertified && (known.length > 0 || identityAddresses(this.db).includes(email))) return false;
    const source = isCertified ? "harvest" : "unverified";
    this.db.upsertCertificate(toCertificate(info, { kind: "contact", email, source, hasPrivateKey: false }));
    return true;
  }
}

export function isValidNow({ notBefore, notAfter }: Pick<Certificate, "notBefore" | "notAfter">): boolean {
  const now = new Date().toISOString();
  return notBefore <= now && now <= notAfter;
}
