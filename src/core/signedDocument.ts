import { createHash, createPublicKey, type KeyObject, verify } from "node:crypto";

/** Documents of the maker's services carry their body and, beside it, an Ed25519 signature of its canonical form. */
export type DocumentVerdict =
  { ok: true; body: unknown } | { ok: false; reason: "malformed" | "bad-key" | "bad-signature" };

export function verifyDocument(document: unknown, publicKeyPem: string): DocumentVerdict {
  const { body, sig } = fields(document);
  const { alg, signature } = fields(sig);
  if (body === undefined || alg !== "Ed25519" || typeof signature !== "string") {
    return { ok: false, reason: "malformed" };
  }
  try {
    const reason = signatureFault(canonicalJson(body), signature, publicKeyPem);
    return reason ? { ok: false, reason } : { ok: true, body };
  } catch {
    // The body is nested too deeply to process.
    return { ok: false, reason: "malformed" };
  }
}

/** Null for a signature (in base64url) that is valid. */
export function signatureFault(
  text: string,
  signature: string,
  publicKeyPem: string,
): "bad-key" | "bad-signature" | null {
  let key: KeyObject;
  try {
    key = createPublicKey(publicKeyPem);
  } catch {
    return "bad-key";
  }
  if (key.asymmetricKeyType !== "ed25519") return "bad-key";
  return verify(null, Buffer.from(text), key, Buffer.from(signature, "base64url")) ? null : "bad-signature";
}

/**
 * The canonical text of a JSON value (RFC 8785). Members are sorted and written by hand, because an object
 * would move names that look like numbers to the front.
 */
export function canonicalJson(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(canonicalJson).join(",")}]`;
  if (typeof value !== "object" || value === null) return JSON.stringify(value) ?? "null";
  const members = value as Record<string, unknown>;
  const names = Object.keys(members).filter((name) => members[name] !== undefined);
  const written = names.sort().map((name) => `${JSON.stringify(name)}:${canonicalJson(members[name])}`);
  return `{${written.join(",")}}`;
}

/** A short name for a key: the start of its fingerprint. Throws if it isn't a public key. */
export function keyIdOfPublicKey(publicKeyPem: string): string {
  const der = createPublicKey(publicKeyPem).export({ type: "spki", format: "der" });
  return sha256Hex(der).slice(0, 16);
}

export const sha256Hex = (bytes: Uint8Array | string): string =>
  createHash("sha256").update(bytes).digest("hex");

const fields = (value: unknown): Record<string, unknown> =>
  typeof value === "object" && value !== null ? (value as Record<string, unknown>) : {};
