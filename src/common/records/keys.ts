export interface Certificate {
  fingerprint: string;
  /** The user's own, a correspondent's, or an issuer's. */
  kind: "identity" | "contact" | "ca";
  email: string | null;
  subject: string;
  issuer: string;
  notBefore: string;
  notAfter: string;
  pem: string;
  /**
   * "import": from the file of one of the user's own certificates; "manual": an authority that the user added;
   * "harvest": from signed mail; "unverified": from mail whose signer no authority vouches for.
   */
  source: "import" | "harvest" | "unverified" | "manual";
  /** The private key itself lives in the secret store. */
  hasPrivateKey: boolean;
  createdAt: string;
}

/**
 * "trusted": the user vouches for the key; "lookup": the user picked it from the results of a key search;
 * "autocrypt": it came with mail, as the first key for its address; "unverified": any other unconfirmed key.
 */
export type PgpTrust = "own" | "trusted" | "autocrypt" | "lookup" | "unverified";

export interface PgpKey {
  fingerprint: string;
  keyId: string;
  emails: string[];
  name: string;
  publicArmored: string;
  hasPrivate: boolean;
  trust: PgpTrust;
  algorithm: string;
  created: string;
  expires: string | null;
  source: "import" | "generate" | "autocrypt" | "wkd" | "hkp";
  importedAt: string;
}
