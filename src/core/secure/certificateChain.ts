import { X509Certificate } from "node:crypto";
import { rootCertificates } from "node:tls";
import * as pkijs from "pkijs";
import { type CertificateInfo, certFingerprint } from "./certificates";
import { satisfiesNameConstraints } from "./nameConstraints";

const EMAIL_PROTECTION = "1.3.6.1.5.5.7.3.4";
const ANY_PURPOSE = "2.5.29.37.0";
const BASIC_CONSTRAINTS = "2.5.29.19";
/** The critical extensions that are understood here: usage, names, policies and where to find more. */
const SUPPORTED_EXTENSIONS = [
  BASIC_CONSTRAINTS,
  ...[14, 15, 17, 18, 30, 31, 32, 33, 35, 36, 37, 46, 54].map((id) => `2.5.29.${id}`),
  "2.16.840.1.113730.1.1",
];
/** More certificates than any legitimate signature carries; limits the work that a hostile one can cause. */
const INCLUDED_MAX = 24;

let systemRoots: X509Certificate[] | undefined;

/** Null when the signer is trusted, else why not. `carriedDers` are the certificates that came with the signature. */
export async function distrustReason(
  signer: CertificateInfo,
  carriedDers: Uint8Array[],
  trustedPems: string[],
): Promise<string | null> {
  const trusted = trustedPems.map((pem) => new X509Certificate(pem));
  if (trusted.some((anchor) => certFingerprint(anchor) === signer.fingerprint)) return null;

  const certificate = new X509Certificate(signer.pem);
  // A web server's certificate comes from the same authorities, but vouches for no mail address.
  if (!signer.canSign || !isForMail(certificate)) return "not-for-mail";
  if (!hasSupportedExtensions(certificate)) return "untrusted-chain";
  systemRoots ??= rootCertificates.flatMap(readRoot);
  try {
    const included = carriedDers.slice(0, INCLUDED_MAX).map((der) => new X509Certificate(der));
    const path = findPath(certificate, [...trusted, ...systemRoots], included, new Set());
    if (!path || !namesAreAllowed(certificate, path)) return "untrusted-chain";
    return await validatePath(certificate, path);
  } catch (error) {
    return (error as Error).message || "untrusted-chain";
  }
}

function isForMail(certificate: X509Certificate): boolean {
  const purposes = certificate.keyUsage as string[] | undefined;
  return !purposes || purposes.includes(EMAIL_PROTECTION) || purposes.includes(ANY_PURPOSE);
}

function hasSupportedExtensions(certificate: X509Certificate): boolean {
  const extensions = toPkijs(certificate).extensions ?? [];
  return extensions.every(({ critical, extnID }) => !critical || SUPPORTED_EXTENSIONS.includes(extnID));
}

/** How many authorities are allowed between this one and the end certificate. */
function maxPathLength(authority: X509Certificate): number {
  const extension = toPkijs(authority).extensions?.find(({ extnID }) => extnID === BASIC_CONSTRAINTS);
  const limit = (extension?.parsedValue as pkijs.BasicConstraints | undefined)?.pathLenConstraint;
  return limit === undefined ? Number.POSITIVE_INFINITY : Number(limit);
}

/** The issuers from the certificate's own up to a trusted one; `below` counts the authorities passed so far. */
function findPath(
  certificate: X509Certificate,
  anchors: X509Certificate[],
  included: X509Certificate[],
  visited: Set<X509Certificate>,
  below = 0,
): X509Certificate[] | null {
  const anchor = anchors.find((candidate) => isIssuedBy(certificate, candidate, below));
  if (anchor) return [anchor];
  for (const candidate of included) {
    if (visited.has(candidate) || !isIssuedBy(certificate, candidate, below)) continue;
    visited.add(candidate);
    const rest = findPath(candidate, anchors, included, visited, below + (isSelfIssued(candidate) ? 0 : 1));
    if (rest) return [candidate, ...rest];
  }
  return null;
}

/** A renewal under the same name adds no authority. */
const isSelfIssued = ({ subject, issuer }: X509Certificate) => subject === issuer;

function isIssuedBy(certificate: X509Certificate, issuer: X509Certificate, below: number): boolean {
  return (
    issuer.ca &&
    certificate.checkIssued(issuer) &&
    certificate.verify(issuer.publicKey) &&
    // An authority is bound by the limits that its own issuer set for it.
    isForMail(issuer) &&
    hasSupportedExtensions(issuer) &&
    below <= maxPathLength(issuer) &&
    // An authority that was renewed with its old key exists twice.
    Date.parse(issuer.validTo) > Date.now()
  );
}

/** An authority's name constraints bind every certificate below it, except for renewals of authorities. */
function namesAreAllowed(signer: X509Certificate, path: X509Certificate[]): boolean {
  return path.every((authority, at) => {
    const below = [signer, ...path.slice(0, at).filter((between) => !isSelfIssued(between))];
    return below.every((certificate) => satisfiesNameConstraints(certificate, authority));
  });
}

/** The toolkit checks dates, constraints on other kinds of names, and policies along the path. */
async function validatePath(signer: X509Certificate, path: X509Certificate[]): Promise<string | null> {
  const [anchor, ...between] = path.map(toPkijs).reverse();
  const engine = new pkijs.CertificateChainValidationEngine({
    trustedCerts: anchor ? [anchor] : [],
    // The toolkit validates the last certificate of this list.
    certs: [...between, toPkijs(signer)],
    checkDate: new Date(),
  });
  const { result, resultMessage } = await engine.verify();
  return result ? null : resultMessage || "untrusted-chain";
}

function toPkijs(certificate: X509Certificate): pkijs.Certificate {
  return pkijs.Certificate.fromBER(certificate.raw);
}

function readRoot(pem: string): X509Certificate[] {
  try {
    return [new X509Certificate(pem)];
  } catch {
    return [];
  }
}
