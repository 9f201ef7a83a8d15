import { Refusal } from "../../../common/codedError";
import type { PluginManifest, PluginSource } from "../../../common/records/plugins";
import { MANIFEST_FILE, parseManifest, referencedFiles } from "./manifest";
import { isPackageSignature, packageSignatureFault, SIGNATURE_FILE } from "./signature";
import { type PackageFiles, readZip, ZipError } from "./zip";

export interface LoadedPackage {
  manifest: PluginManifest;
  files: PackageFiles;
  /** The id of the trusted key whose signature is valid. */
  signedBy: string | null;
  source: PluginSource;
  /** For the user who decides whether to install it. */
  warnings: string[];
}

interface PackageKey {
  packageKeyId: string;
  packagePublicKeyPem: string;
}

const UNSIGNED = "not-signed: this package is not signed by Kestro Vandu";
const UNKNOWN_KEY = "unknown-signer: this package is signed by a key Nuvelo Mail does not trust";

/** A package file, which must carry the signature of the trusted key. */
export async function openPackage(bytes: Buffer, key: PackageKey): Promise<LoadedPackage> {
  const pkg = await loadPackage(withoutTopFolder(await unzip(bytes)), key);
  if (pkg.source !== "store") throw new Refusal("untrusted-package", pkg.isSigned ? UNKNOWN_KEY : UNSIGNED);
  return pkg;
}

/** The files of a developer's folder. They need no signature, but if there is one it must be valid. */
export async function loadDevPackage(files: PackageFiles, key: PackageKey): Promise<LoadedPackage> {
  return { ...(await loadPackage(files, key)), source: "dev" };
}

const invalid = (reason: string) => new Refusal("invalid-package", reason);

async function unzip(bytes: Buffer): Promise<PackageFiles> {
  try {
    return await readZip(bytes);
  } catch (error) {
    const reason = error instanceof ZipError ? `: ${error.message}` : "";
    throw invalid(`not a valid .nuveloplugin${reason}`);
  }
}

/** Many authors zip their plug-in's folder instead of its contents. */
function withoutTopFolder(files: PackageFiles): PackageFiles {
  if (files.has(MANIFEST_FILE)) return files;
  const [folder, ...others] = new Set([...files.keys()].map((path) => path.split("/", 1)[0]!));
  if (folder === undefined || others.length > 0 || !files.has(`${folder}/${MANIFEST_FILE}`)) return files;
  return new Map([...files].map(([path, bytes]) => [path.slice(folder.length + 1), bytes]));
}

async function loadPackage(
  files: PackageFiles,
  key: PackageKey,
): Promise<LoadedPackage & { isSigned: boolean }> {
  const text = files.get(MANIFEST_FILE)?.toString("utf8");
  if (text === undefined) throw invalid("plugin.json is missing from the package root");
  const parsed = parseManifest(text);
  if (!parsed.ok) {
    const issues = parsed.issues.map(({ path, message }) => `\n${path}: ${message}`);
    throw invalid(`plugin.json is invalid${issues.join("")}`);
  }
  const { manifest } = parsed;

  const warnings = referencedFiles(manifest)
    .filter((path) => !files.has(path))
    .map((path) => `plugin.json references "${path}" but the package has no such file`);
  const sidebar = manifest.extensionPoints.sidebar?.entry;
  if (sidebar && !files.has(sidebar)) {
    throw invalid(`sidebar entry "${sidebar}" is missing from the package`);
  }
  const { background } = manifest;
  if (background && !files.has(background)) {
    throw invalid(`background script "${background}" is missing from the package`);
  }

  const signer = await verifySigner(files, key);
  const isTrusted = signer === key.packageKeyId;
  if (signer !== null && !isTrusted) {
    warnings.push(`signed with unknown key "${signer}" — treated as unlisted`);
  }
  return {
    manifest,
    files,
    signedBy: isTrusted ? signer : null,
    source: isTrusted ? "store" : "unlisted",
    warnings,
    isSigned: signer !== null,
  };
}

/** The key that a package claims to be signed with; a claim of the trusted key is verified. */
async function verifySigner(files: PackageFiles, key: PackageKey): Promise<string | null> {
  const text = files.get(SIGNATURE_FILE)?.toString("utf8");
  if (text === undefined) return null;
  let signature: unknown;
  try {
    signature = JSON.parse(text);
  } catch {
    throw invalid("signature.json is not valid JSON");
  }
  if (!isPackageSignature(signature)) throw invalid("signature.json is malformed");
  if (signature.keyId === key.packageKeyId) {
    const fault = await packageSignatureFault(files, signature, key.packagePublicKeyPem);
    if (fault) {
      throw invalid(`signature verification failed (${fault}) — the package was altered after signing`);
    }
  }
  return signature.keyId;
}
