import type { X509Certificate } from "node:crypto";
import * as pkijs from "pkijs";
import { withAsciiDomain } from "../domains";
import { certInfo } from "./certificates";

const NAME_CONSTRAINTS = "2.5.29.30";
const SUBJECT_ALT_NAME = "2.5.29.17";
const RFC822_NAME = 1;
const DIRECTORY_NAME = 4;

type DirectoryName = pkijs.RelativeDistinguishedNames;

/**
 * Whether every mail address and directory name of a certificate is within the limits of an authority above it (RFC
 * 5280, 4.2.1.10). PKI.js accepts a certificate as soon as one of its names is within the limits.
 */
export function satisfiesNameConstraints(certificate: X509Certificate, authority: X509Certificate): boolean {
  return extensionValues(authority, NAME_CONSTRAINTS).every(
    (limits) =>
      limits instanceof pkijs.NameConstraints &&
      !("parsingError" in limits) &&
      areAllowed(certInfo(certificate.raw).emails, limits, RFC822_NAME, isAddressWithin) &&
      areAllowed(directoryNames(certificate), limits, DIRECTORY_NAME, isDirectoryWithin),
  );
}

function areAllowed<Name>(
  names: Name[],
  { permittedSubtrees = [], excludedSubtrees = [] }: pkijs.NameConstraints,
  type: number,
  isWithin: (name: Name, base: Name) => boolean,
): boolean {
  const bases = (subtrees: pkijs.GeneralSubtree[]): Name[] =>
    subtrees.filter(({ base }) => base.type === type).map(({ base }) => base.value);
  const [permitted, excluded] = [bases(permittedSubtrees), bases(excludedSubtrees)];
  return names.every((name) => {
    const covers = (base: Name) => isWithin(name, base);
    return (permitted.length === 0 || permitted.some(covers)) && !excluded.some(covers);
  });
}

/** A base is one mailbox, one host, or with a leading dot all hosts below a domain. An empty one covers everything. */
function isAddressWithin(address: string, base: string): boolean {
  const mailbox = withAsciiDomain(address).replace(/\.$/, "");
  const limit = base.toLowerCase();
  if (limit === "" || limit.startsWith(".")) return mailbox.endsWith(limit);
  return limit.includes("@") ? mailbox === limit : mailbox.endsWith(`@${limit}`);
}

const isDirectoryWithin = (name: DirectoryName, base: DirectoryName): boolean =>
  base.typesAndValues.every((part, at) => name.typesAndValues[at]?.isEqual(part));

function directoryNames(certificate: X509Certificate): DirectoryName[] {
  const alternative = extensionValues(certificate, SUBJECT_ALT_NAME)
    .flatMap((value) => (value instanceof pkijs.AltName ? value.altNames : []))
    .filter(({ type }) => type === DIRECTORY_NAME)
    .map(({ value }): DirectoryName => value);
  const { subject } = pkijs.Certificate.fromBER(certificate.raw);
  return subject.typesAndValues.length > 0 ? [subject, ...alternative] : alternative;
}

function extensionValues(certificate: X509Certificate, id: string): unknown[] {
  const { extensions = [] } = pkijs.Certificate.fromBER(certificate.raw);
  return extensions.filter(({ extnID }) => extnID === id).map(({ parsedValue }) => parsedValue);
}
