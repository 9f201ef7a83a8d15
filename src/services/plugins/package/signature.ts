import { webcrypto } from "node:crypto";
import { z } from "zod";
import { sha256Hex, signatureFault } from "../../../core/signedDocument";
import type { PackageFiles } from "./zip";

export const SIGNATURE_FILE = "signature.json";

const packageSignature = z.object({
  v: z.literal(1),
  alg: z.literal("Ed25519"),
  keyId: z.string().max(128),
  publisher: z.string(),
  signature: z.string(),
  digest: z.string(),
});
export type PackageSignature = z.output<typeof packageSignature>;

export const isPackageSignature = (value: unknown): value is PackageSignature =>
  packageSignature.safeParse(value).success;

/** The text that is signed: every file with its fingerprint, in the order of their names. */
export async function packageDigest(files: PackageFiles): Promise<string> {
  const lines = [];
  for (const [path, bytes] of files) {
    if (path !== SIGNATURE_FILE) lines.push(`${path}\0${await fingerprint(bytes)}\n`);
  }
  return lines.sort().join("");
}

/** Null if the package is unchanged since it was signed. */
export async function packageSignatureFault(
  files: PackageFiles,
  signature: PackageSignature,
  publicKeyPem: string,
) {
  const signedText = await packageDigest(files);
  if (sha256Hex(signedText) !== signature.digest) return "digest-mismatch";
  return signatureFault(signedText, signature.signature, publicKeyPem);
}

/** SHA-256 in hex, computed on another thread because packages are large. */
export async function fingerprint(bytes: Buffer): Promise<string> {
  return Buffer.from(await webcrypto.subtle.digest("SHA-256", bytes)).toString("hex");
}
