import { withAsciiDomain } from "../domains";
import type { CertificateInfo } from "./certificates";

/** Whether the certificate says that it belongs to the address. */
export function isIssuedTo({ emails }: Pick<CertificateInfo, "emails">, address: string): boolean {
  return emails.some((email) => comparable(email) === comparable(address));
}

/** A domain with non-ASCII letters can be written in two ways. */
const comparable = (address: string) => withAsciiDomain(address.toLowerCase());
