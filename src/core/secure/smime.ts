import { hasTracesOfChange } from "./alteredText";
import { decryptEnveloped, encryptEnveloped } from "./cmsEnvelope";
import {
  invalidSignature,
  parseSignedData,
  type SmimeSigner,
  type SmimeTrust,
  type SmimeVerification,
  signDetached,
  verifySignature,
} from "./cmsSignature";
import { detectSmime } from "./detect";
import {
  bytesToText,
  decodeEntityBody,
  fromAddress,
  joinMessage,
  partsOf,
  splitMessage,
  textToBytes,
  toCrlf,
} from "./entity";
import { base64Lines, buildMultipartSigned, buildPkcs7Mime } from "./protectedEntity";

/** The message after one layer of signing or encryption was removed. */
export interface SmimeLayerResult {
  raw: Uint8Array;
  signature: SmimeVerification | null;
  encrypted: boolean;
  /** Somebody may have changed the decrypted content, unless a signature in it covers it. */
  hasTracesOfChange?: boolean;
  error: string | null;
}

const SIGNATURE_TYPE = "application/pkcs7-signature";

export async function signMessage(raw: Uint8Array, signer: SmimeSigner): Promise<Buffer> {
  const { outerHeaders, entity } = splitMessage(raw);
  const content = toCrlf(entity);
  const body = base64Lines(await signDetached(textToBytes(content), signer));
  const signature = { body, contentType: SIGNATURE_TYPE, filename: "smime.p7s", base64: true };
  return textToBytes(buildMultipartSigned(outerHeaders, content, signature, "sha-256", SIGNATURE_TYPE));
}

export async function encryptMessage(raw: Uint8Array, recipientCertPems: string[]): Promise<Buffer> {
  const { outerHeaders, entity } = splitMessage(raw);
  const der = await encryptEnveloped(textToBytes(toCrlf(entity)), recipientCertPems);
  return textToBytes(buildPkcs7Mime(outerHeaders, der, "enveloped-data"));
}

/**
 * Null when the message's outer layer is not S/MIME. `keys` are the user's private keys; `trust` holds the expected
 * sender and the certificates that count for checking a signature.
 */
export async function unwrapSmime(
  raw: Uint8Array,
  options: { keys: string[]; trust: SmimeTrust },
): Promise<SmimeLayerResult | null> {
  const kind = detectSmime(raw);
  if (!kind) return null;
  const { outerHeaders, entity } = splitMessage(raw);
  const trust = { ...options.trust, fromEmail: options.trust.fromEmail ?? fromAddress(outerHeaders) };
  if (kind === "multipart-signed") return unwrapSigned(outerHeaders, entity, trust);
  const der = decodeEntityBody(entity);
  if (kind === "opaque-signed") return unwrapOpaque(raw, outerHeaders, der, trust);
  try {
    const plain = await decryptEnveloped(der, options.keys);
    const message = joinMessage(outerHeaders, bytesToText(plain));
    return {
      raw: message,
      signature: null,
      encrypted: true,
      hasTracesOfChange: hasTracesOfChange(plain, message),
      error: null,
    };
  } catch (error) {
    return { raw, signature: null, encrypted: true, error: (error as Error).message };
  }
}

async function unwrapSigned(
  outerHeaders: string,
  entity: string,
  trust: SmimeTrust,
): Promise<SmimeLayerResult> {
  const [content, signature] = partsOf(entity);
  return {
    raw: joinMessage(outerHeaders, content ?? entity),
    signature:
      content === undefined || signature === undefined
        ? invalidSignature("malformed-multipart")
        : await verifySignature(decodeEntityBody(signature), textToBytes(content), trust),
    encrypted: false,
    error: null,
  };
}

async function unwrapOpaque(
  raw: Uint8Array,
  outerHeaders: string,
  der: Uint8Array,
  trust: SmimeTrust,
): Promise<SmimeLayerResult> {
  const signed = parseSignedData(der);
  if (typeof signed === "string") {
    return { raw, signature: invalidSignature(signed), encrypted: false, error: null };
  }
  const content = new Uint8Array(signed.encapContentInfo.eContent?.getValue() ?? new ArrayBuffer());
  return {
    raw: joinMessage(outerHeaders, bytesToText(content)),
    signature: await verifySignature(der, null, trust),
    encrypted: false,
    error: null,
  };
}
