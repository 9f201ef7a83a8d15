/*
 * Opens an armoured block found in a plain text body and rebuilds the message with the opened text
 * in its place. The body is cut into the text before, the block and the text after; the block goes
 * to openEncrypted or openSigned, and the three pieces are decoded, joined and wrapped as a new
 * UTF-8 entity under the old headers. A "valid" verdict survives only if nothing but white space
 * surrounds the block. Failures while opening the block become a result that carries the original
 * message.
 */
import { createMessage, readCleartextMessage, readSignature, verify } from "openpgp";
import { findArmorLine } from "./detect";
import {
  bytesToText,
  decodeEntityBody,
  joinMessage,
  type SplitMessage,
  textToBytes,
  topContentType,
} from "./entity";
import type { PgpLayerResult, PgpUnwrapOptions } from "./pgp";
import {
  decryptArmored,
  hasKeyId,
  invalidPgpSignature,
  type PgpVerification,
  readAllKeys,
  unknownSigner,
  verdictOnSigner,
  verificationDate,
} from "./pgpCrypto";
import { base64Lines } from "./protectedEntity";

const ENCRYPTED_BLOCK = ["-----BEGIN PGP MESSAGE-----", "-----END PGP MESSAGE-----"] as const;
/**
 * The end marker is that of the signature, so the block takes in both the signed text and its
 * signature.
 */
const SIGNED_BLOCK = ["-----BEGIN PGP SIGNED MESSAGE-----", "-----END PGP SIGNATURE-----"] as const;

/** A block of armour inside a plain text body; the text is kept as one character per byte until it is shown. */
export async function unwrapInline(
  raw: Uint8Array,
  { outerHeaders, entity }: SplitMessage,
  kind: "inline-encrypted" | "inline-signed",
  options: PgpUnwrapOptions,
): Promise<PgpLayerResult> {
  const encrypted = kind === "inline-encrypted";
  const body = bytesToText(decodeEntityBody(entity));
  const charset = topContentType(entity).params.get("charset") ?? "utf-8";
  const [begin, end] = encrypted ? ENCRYPTED_BLOCK : SIGNED_BLOCK;
  const blockStart = findArmorLine(body, begin);
  // Searching from the block's start skips an end marker that stands earlier in the body; the
  // Math.max keeps a failed first search from passing on a negative position.
  const lastLineStart = findArmorLine(body, end, Math.max(blockStart, 0));
  // The reason goes to `error` for an encrypted block and into the signature's verdict for a
  // signed one, so a broken signed block has a null `error`.
  const unreadableResult = (reason: string): PgpLayerResult => ({
    raw,
    encrypted,
    signature: encrypted ? null : invalidPgpSignature(reason),
    error: encrypted ? reason : null,
    inline: true,
  });
  if (blockStart < 0 || lastLineStart < 0) return unreadableResult("malformed-armor");

  const before = body.slice(0, blockStart);
  const block = body.slice(blockStart, lastLineStart + end.length);
  // Starts right behind the end marker, so the line break after the block belongs to this part.
  const after = body.slice(lastLineStart + end.length);
  try {
    const inner = encrypted
      ? await openEncrypted(block, charset, options)
      : await openSigned(block, charset, options);
    const surroundings = { before: decodeText(before, charset), after: decodeText(after, charset) };
    const text = joinLines(surroundings.before, inner.text, surroundings.after);
    const coversAllText = before.trim() === "" && after.trim() === "";
    // Leading empty lines are enough to push the decrypted text out of sight.
    const isWholeMessage = coversAllText && before === "";
    return {
      raw: joinMessage(outerHeaders, textEntity(text)),
      signature: coversAllText ? inner.signature : rejectPartlySigned(inner.signature),
      encrypted,
      error: null,
      inline: true,
      ...(encrypted && !isWholeMessage && { surroundings }),
    };
  } catch (error) {
    return unreadableResult((error as Error).message || "malformed-armor");
  }
}

/**
 * Keeps the block on lines of its own, whatever the line ends around it become in the message's charset. Otherwise it
 * could end up in a link.
 */
const joinLines = (...texts: string[]) =>
  texts.reduce((above, below) =>
    /(?:^|\n)$/.test(above) || /^(?:$|\s)/.test(below) ? above + below : `${above}\n${below}`,
  );

interface OpenedBlock {
  text: string;
  signature: PgpVerification | null;
}

async function openEncrypted(
  block: string,
  charset: string,
  options: PgpUnwrapOptions,
): Promise<OpenedBlock> {
  const { data, signature } = await decryptArmored(
    block,
    options.keys,
    options.publicKeys,
    options.fromEmail,
  );
  return { text: decodePlaintext(data, charset), signature };
}

async function openSigned(
  block: string,
  charset: string,
  { publicKeys, fromEmail }: PgpUnwrapOptions,
): Promise<OpenedBlock> {
  const message = await readCleartextMessage({ cleartextMessage: block });
  const signed = message.getText();
  // Two views of one text: this one is decoded for display, while `signed` keeps one character per
  // byte for the check below.
  const text = decodeText(signed, charset);
  const keys = await readAllKeys(publicKeys);
  const keyId = message.getSigningKeyIDs()[0]?.toHex();
  if (!keyId) return { text, signature: invalidPgpSignature("no-signature") };
  const key = keys.find((candidate) => hasKeyId(candidate, keyId));
  if (!key) return { text, signature: unknownSigner(keyId) };
  try {
    // The signature covers the bytes as they were sent, whatever their charset.
    const { signatures } = await verify({
      message: await createMessage({ binary: textToBytes(signed) }),
      signature: await readSignature({
        armoredSignature: block.slice(findArmorLine(block, "-----BEGIN PGP SIGNATURE-----")),
      }),
      verificationKeys: key,
      date: verificationDate(),
      format: "binary",
    });
    const [result] = signatures;
    if (!result) return { text, signature: invalidPgpSignature("no-signature") };
    await result.verified;
    return { text, signature: await verdictOnSigner(key, fromEmail) };
  } catch (error) {
    // The text is kept even if the check fails, so it can be shown with the verdict.
    return { text, signature: invalidPgpSignature((error as Error).message || "signature-mismatch") };
  }
}

/** A reader can't tell which part of the text a signature covers, so it must cover all of it. */
function rejectPartlySigned(signature: PgpVerification | null): PgpVerification | null {
  // Other verdicts stay as they are, since their own reason, such as "no-public-key", says more.
  return signature?.state === "valid"
    ? { ...signature, state: "invalid", reason: "partly-signed" }
    : signature;
}

function textEntity(text: string): string {
  // The empty string produces the blank line that ends the headers.
  return [
    "Content-Type: text/plain; charset=utf-8",
    "Content-Transfer-Encoding: base64",
    "",
    base64Lines(Buffer.from(text, "utf8")),
  ].join("\r\n");
}

function decodeText(text: string, charset: string): string {
  try {
    // An unknown charset name makes the constructor throw, and UTF-8 is used then. Bytes that
    // don't fit the charset become replacement characters and don't throw.
    return new TextDecoder(charset).decode(textToBytes(text));
  } catch {
    return new TextDecoder().decode(textToBytes(text));
  }
}

/** OpenPGP text is UTF-8, but older programs encrypted it in the mail's own charset. */
function decodePlaintext(bytes: Uint8Array, charset: string): string {
  try {
    // `fatal` makes malformed UTF-8 throw instead of being replaced. The bytes 63 61 66 E9 are cut
    // short as UTF-8, so with the charset iso-8859-1 they are decoded again and give "café".
    return new TextDecoder("utf-8", { fatal: true }).decode(bytes);
  } catch {
    return decodeText(bytesToText(bytes), charset);
  }
}
