/*
 * Wraps outgoing mail in OpenPGP and takes one such layer off incoming mail. Both directions split
 * a message into outer headers and a MIME entity: signMessage and encryptMessage hand the entity
 * to the crypto code and build a multipart around the result, while unwrapPgp picks a path by the
 * detected kind and joins the recovered content to the same headers. The functions share no state,
 * and a result's `raw` is a whole message again, so another call can unwrap a further layer.
 */
import type { SurroundingText } from "../../common/records/security";
import { detectPgp } from "./detect";
import {
  bytesToText,
  decodeEntityBody,
  fromAddress,
  joinMessage,
  partsOf,
  type SplitMessage,
  splitMessage,
  textToBytes,
  toCrlf,
} from "./entity";
import {
  decryptArmored,
  encryptArmored,
  invalidPgpSignature,
  type PgpVerification,
  signDetachedArmored,
  verifyDetached,
} from "./pgpCrypto";
import { unwrapInline } from "./pgpInline";
import type { PgpSecretKey } from "./pgpKeys";
import { buildMultipartEncrypted, buildMultipartSigned } from "./protectedEntity";

/** The message after one layer of signing or encryption was removed. */
export interface PgpLayerResult {
  raw: Uint8Array;
  signature: PgpVerification | null;
  encrypted: boolean;
  /**
   * Reports problems with opening a layer; a bad signature is reported in `signature` and leaves
   * this null.
   */
  error: string | null;
  inline: boolean;
  /** Set when the decrypted inline block is only a part of the message. */
  surroundings?: SurroundingText;
}

export interface PgpUnwrapOptions {
  /** The user's own keys, for decryption. */
  keys: PgpSecretKey[];
  /** The sender's armoured keys, for checking signatures. */
  publicKeys: string[];
  /**
   * When null, unwrapPgp takes the address from the message's outer headers instead.
   */
  fromEmail: string | null;
}

const SIGNATURE_TYPE = "application/pgp-signature";

export async function signMessage(raw: Uint8Array, signer: PgpSecretKey): Promise<Buffer> {
  const { outerHeaders, entity } = splitMessage(raw);
  // The same string is signed here and placed in the multipart below, so the line ends must be
  // settled first; changing them after signing would break the signature.
  const content = toCrlf(entity);
  const { armored, micalg } = await signDetachedArmored(textToBytes(content), signer);
  // buildMultipartSigned puts the closing boundary straight after the body, so the body needs a
  // CRLF at its end.
  const body = `${toCrlf(armored.trimEnd())}\r\n`;
  const signature = { body, contentType: SIGNATURE_TYPE, filename: "signature.asc", base64: false };
  return textToBytes(buildMultipartSigned(outerHeaders, content, signature, micalg, SIGNATURE_TYPE));
}

export async function encryptMessage(
  raw: Uint8Array,
  recipientPublicArmored: string[],
  signer: PgpSecretKey | null,
): Promise<Buffer> {
  const { outerHeaders, entity } = splitMessage(raw);
  const armored = await encryptArmored(textToBytes(toCrlf(entity)), recipientPublicArmored, signer);
  return textToBytes(buildMultipartEncrypted(outerHeaders, armored));
}

/** Null when the message's outer layer is not OpenPGP. */
export async function unwrapPgp(raw: Uint8Array, given: PgpUnwrapOptions): Promise<PgpLayerResult | null> {
  const kind = detectPgp(raw);
  if (!kind) return null;
  const split = splitMessage(raw);
  const options = { ...given, fromEmail: given.fromEmail ?? fromAddress(split.outerHeaders) };
  if (kind === "mime-signed") return unwrapSigned(raw, split, options);
  if (kind === "mime-encrypted") return unwrapEncrypted(raw, split, options);
  return unwrapInline(raw, split, kind, options);
}

async function unwrapSigned(
  raw: Uint8Array,
  { outerHeaders, entity }: SplitMessage,
  options: PgpUnwrapOptions,
): Promise<PgpLayerResult> {
  const layer = { encrypted: false, error: null, inline: false };
  const [content, signature] = partsOf(entity);
  if (content === undefined || signature === undefined) {
    return { ...layer, raw, signature: invalidPgpSignature("malformed-multipart") };
  }
  const armored = decodeEntityBody(signature).toString("utf8");
  return {
    ...layer,
    raw: joinMessage(outerHeaders, content),
    signature: await verifyDetached(textToBytes(content), armored, options.publicKeys, options.fromEmail),
  };
}

async function unwrapEncrypted(
  raw: Uint8Array,
  { outerHeaders, entity }: SplitMessage,
  options: PgpUnwrapOptions,
): Promise<PgpLayerResult> {
  const layer = { encrypted: true, inline: false };
  const parts = partsOf(entity);
  // The first part normally holds just the version note and the second the ciphertext; a lone part
  // is tried as ciphertext.
  const encrypted = parts[1] ?? parts[0];
  if (encrypted === undefined) return { ...layer, raw, signature: null, error: "malformed-multipart" };
  try {
    const armored = decodeEntityBody(encrypted).toString("utf8");
    const { data, signature } = await decryptArmored(
      armored,
      options.keys,
      options.publicKeys,
      options.fromEmail,
    );
    return { ...layer, raw: joinMessage(outerHeaders, bytesToText(data)), signature, error: null };
  } catch (error) {
    // The message comes back as it was received, still marked as encrypted, with the reason in
    // `error`, for example "no-matching-key".
    return { ...layer, raw, signature: null, error: (error as Error).message };
  }
}
