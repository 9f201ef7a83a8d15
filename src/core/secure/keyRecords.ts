import type { Certificate, PgpKey } from "../../common/records/keys";
import type { CertificateInfo } from "./certificates";
import type { PgpKeyInfo } from "./pgpKeys";

export function toCertificate(
  info: CertificateInfo,
  origin: Pick<Certificate, "kind" | "email" | "source" | "hasPrivateKey">,
): Certificate {
  const { fingerprint, subject, issuer, notBefore, notAfter, pem } = info;
  return {
    fingerprint,
    subject,
    issuer,
    notBefore,
    notAfter,
    pem,
    createdAt: new Date().toISOString(),
    ...origin,
  };
}

export function toAuthority(info: CertificateInfo, source: "import" | "manual"): Certificate {
  return toCertificate(info, { kind: "ca", email: null, source, hasPrivateKey: false });
}

export function toPgpKey(info: PgpKeyInfo, origin: Pick<PgpKey, "hasPrivate" | "trust" | "source">): PgpKey {
  return {
    fingerprint: info.fingerprint,
    keyId: info.keyId,
    emails: info.userIds.map(({ email }) => email),
    name: info.userIds[0]?.name ?? "",
    publicArmored: info.publicArmored,
    algorithm: info.algorithm,
    created: info.created,
    expires: info.expires,
    importedAt: new Date().toISOString(),
    ...origin,
  };
}
