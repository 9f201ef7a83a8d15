import { withAsciiDomain } from "../domains";
import type { CertificateInfo } from "./certificates";

/** Whether the certificate says that it belongs to the address. */
export function isIssuedTo({ emails }: Pick<CertificateInfo, "emails">, address: string): boolean {
  return emails.some((email) => toComparable(email) === toComparable(address));
}

/** A domain with non-ASCII letters can be written in two ways. */
const toComparable = (address: string) => withAsciiDomain(address.toLowerCase());
