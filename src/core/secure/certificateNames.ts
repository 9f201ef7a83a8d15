import { withPlainDomain } from "../domains";
import type { CertificateInfo } from "./certificates";

/** Whether the certificate says that it belongs to the address. */
export function certificateNames({ emails }: Pick<CertificateInfo, "emails">, address: string): boolean {
  return emails.some((email) => comparable(email) === comparable(address));
}

/** The domain is written in either of two ways when it has letters beyond ASCII. */
const comparable = (address: string) => withPlainDomain(address.toLowerCase());
