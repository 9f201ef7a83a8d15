/*
 * Builds the text of signed and encrypted messages as lines joined with CRLF. The builders take
 * finished headers and content and do no cryptography themselves. `outerHeaders` has to be empty
 * or end in a line break, because the MIME-Version line is attached directly to it.
 */
import { randomBytes } from "node:crypto";
import { asBuffer, toCrlf } from "./entity";

/** How signed and encrypted messages are put together. */

interface SignaturePart {
  /** Ends in CRLF. */
  body: string;
  contentType: string;
  filename: string;
  /**
   * Only decides whether the transfer encoding header is written; the body must be encoded
   * already.
   */
  base64: boolean;
}

export function base64Lines(bytes: Uint8Array): string {
  const text = asBuffer(bytes).toString("base64");
  // The lookahead breaks a line only if more follows: 57 bytes give 76 characters on one line, 58
  // bytes give 80, split into 76 and 4.
  return `${text.replace(/.{76}(?=.)/g, "$&\r\n")}\r\n`;
}

function newBoundary(prefix: "signed" | "encrypted"): string {
  // The "=_" can't occur in quoted-printable or base64 content, so a part encoded that way never
  // contains the boundary.
  return `----=_${prefix}_${randomBytes(12).toString("hex")}`;
}

export function buildMultipartSigned(
  outerHeaders: string,
  entity: string,
  signature: SignaturePart,
  micalg: string,
  protocol: string,
): string {
  const boundary = newBoundary("signed");
  // The CRLF that the join puts before a boundary belongs to the boundary, not to the signed
  // entity. The entity must arrive with the line ends it was signed with.
  return [
    `${outerHeaders}MIME-Version: 1.0`,
    `Content-Type: multipart/signed; protocol="${protocol}"; micalg=${micalg}; boundary="${boundary}"`,
    "",
    "This is a cryptographically signed message in MIME format.",
    "",
    `--${boundary}`,
    toCrlf(entity),
    `--${boundary}`,
    `Content-Type: ${signature.contentType}; name="${signature.filename}"`,
    ...(signature.base64 ? ["Content-Transfer-Encoding: base64"] : []),
    `Content-Disposition: attachment; filename="${signature.filename}"`,
    "",
    `${signature.body}--${boundary}--`,
    "",
  ].join("\r\n");
}

export function buildPkcs7Mime(outerHeaders: string, der: Uint8Array, smimeType: "enveloped-data"): string {
  return [
    `${outerHeaders}MIME-Version: 1.0`,
    `Content-Type: application/pkcs7-mime; smime-type=${smimeType}; name="smime.p7m"`,
    "Content-Transfer-Encoding: base64",
    'Content-Disposition: attachment; filename="smime.p7m"',
    "",
    base64Lines(der),
  ].join("\r\n");
}

export function buildMultipartEncrypted(outerHeaders: string, armored: string): string {
  const boundary = newBoundary("encrypted");
  // The order matters: the version part comes first and the ciphertext second, where
  // unwrapEncrypted looks for it.
  return [
    `${outerHeaders}MIME-Version: 1.0`,
    `Content-Type: multipart/encrypted; protocol="application/pgp-encrypted"; boundary="${boundary}"`,
    "",
    "This is an OpenPGP/MIME encrypted message (RFC 4880 and 3156).",
    "",
    `--${boundary}`,
    "Content-Type: application/pgp-encrypted",
    "Content-Description: PGP/MIME version identification",
    "",
    "Version: 1",
    "",
    `--${boundary}`,
    'Content-Type: application/octet-stream; name="encrypted.asc"',
    "Content-Description: OpenPGP encrypted message",
    'Content-Disposition: inline; filename="encrypted.asc"',
    "",
    toCrlf(armored.trimEnd()),
    "",
    `--${boundary}--`,
    "",
  ].join("\r\n");
}
