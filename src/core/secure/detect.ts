/*
 * Sorts raw messages by their top content type into kinds of S/MIME or PGP protection, with null
 * for none. S/MIME shows in the headers alone, while PGP may also sit as armoured text in a plain
 * body. The result is only what the message claims to be, since nothing is verified or decrypted.
 */
import { asBuffer, bytesToText, decodeEntityBody, headerValue, topContentType } from "./entity";

/** Detects whether a message is signed or encrypted, without loading the large crypto libraries. */

type SmimeKind = "multipart-signed" | "opaque-signed" | "enveloped";

export function detectSmime(raw: Uint8Array): SmimeKind | null {
  const { type, params } = topContentType(raw);
  if (type === "multipart/signed") {
    // PGP uses the same multipart type, so the protocol has to tell them apart.
    return /pkcs7-signature/i.test(params.get("protocol") ?? "") ? "multipart-signed" : null;
  }
  if (type !== "application/pkcs7-mime" && type !== "application/x-pkcs7-mime") return null;
  const smimeType = params.get("smime-type")?.toLowerCase() ?? "";
  if (smimeType === "signed-data") return "opaque-signed";
  // A missing `smime-type` counts as enveloped; other values, such as "certs-only", give null.
  return ["enveloped-data", "authenveloped-data", ""].includes(smimeType) ? "enveloped" : null;
}

type PgpKind = "mime-signed" | "mime-encrypted" | "inline-encrypted" | "inline-signed";

export function detectPgp(raw: Uint8Array): PgpKind | null {
  const { type, params } = topContentType(raw);
  const protocol = params.get("protocol")?.toLowerCase() ?? "";
  if (type === "multipart/signed") return protocol.includes("pgp-signature") ? "mime-signed" : null;
  if (type === "multipart/encrypted") return protocol.includes("pgp-encrypted") ? "mime-encrypted" : null;
  if (type !== "text/plain" && type !== "") return null;
  const isEncoded = headerValue(raw, "Content-Transfer-Encoding")?.match(/base64|quoted-printable/i);
  const body = isEncoded ? decodeEntityBody(bytesToText(raw)) : asBuffer(raw);
  // A cheap search of the bytes spares most mail the conversion to text.
  if (!body.includes("-----BEGIN PGP")) return null;
  const text = bytesToText(body);
  if (findArmorLine(text, "-----BEGIN PGP MESSAGE-----") >= 0) return "inline-encrypted";
  return findArmorLine(text, "-----BEGIN PGP SIGNED MESSAGE-----") >= 0 ? "inline-signed" : null;
}

/**
 * The offset of an armour line that is alone on its line, or -1. Mail that quotes or mentions one isn't
 * armoured.
 */
export function findArmorLine(text: string, line: string, from = 0): number {
  for (let at = text.indexOf(line, from); at >= 0; at = text.indexOf(line, at + 1)) {
    const rest = text.slice(at + line.length, at + line.length + 80);
    // The start of the text counts as a line start. "> " before the armour line or a word after it
    // rules the match out; trailing blanks don't.
    if ("\r\n".includes(text[at - 1] ?? "\n") && !/^[ \t]*\S/.test(rest)) return at;
  }
  return -1;
}
