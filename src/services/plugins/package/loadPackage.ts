import type { PluginManifest, PluginSource } from "../../../common/records/plugins";
import { MANIFEST_FILE, type ManifestIssue, parseManifest, referencedFiles } from "./manifest";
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
type PackageResult =
  { ok: true; pkg: LoadedPackage } | { ok: false; error: string; issues?: ManifestIssue[] };

interface PackageKey {
  packageKeyId: string;
  packagePublicKeyPem: string;
}

/** The reason why a package is invalid or untrusted. */
class PackageFault extends Error {
  constructor(
    message: string,
    readonly issues?: ManifestIssue[],
  ) {
    super(message);
  }
}

const UNSIGNED = "not-signed: this package is not signed by Kestro Vandu";
const UNKNOWN_KEY = "unknown-signer: this package is signed by a key Nuvelo Mail does not trust";

/** A package file, which must carry the signature of the trusted key. */
export const openPackage = (bytes: Buffer, key: PackageKey): Promise<PackageResult> =>
  toPackageResult(async () => {
    const pkg = await loadPackage(withoutTopFolder(await unzip(bytes)), key);
    if (pkg.source !== "store") throw new PackageFault(pkg.isSigned ? UNKNOWN_KEY : UNSIGNED);
    return pkg;
  });

/** The files of a developer's folder. They need no signature, but if there is one it must be valid. */
export const loadDevPackage = (files: PackageFiles, key: PackageKey): Promise<PackageResult> =>
  toPackageResult(async () => ({ ...(await loadPackage(files, key)), source: "dev" }));

async function toPackageResult(getPackage: () => Promise<LoadedPackage>): Promise<PackageResult> {
  try {
    return { ok: true, pkg: await getPackage() };
  } catch (error) {
    if (!(error instanceof PackageFault)) throw error;
    return { ok: false, error: error.message, ...(error.issues && { issues: error.issues }) };
  }
}

async function unzip(bytes: Buffer): Promise<PackageFiles> {
  try {
    return await readZip(bytes);
  } catch (error) {
    const reason = error instanceof ZipError ? `: ${error.message}` : "";
    throw new PackageFault(`not a valid .nuveloplugin${reason}`);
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
  if (text === undefined) throw new PackageFault("plugin.json is missing from the package root");
  const parsed = parseManifest(text);
  if (!parsed.ok) throw new PackageFault("plugin.json is invalid", parsed.issues);
  const { manifest } = parsed;

  const warnings = referencedFiles(manifest)
    .filter((path) => !files.has(path))
    .map((path) => `plugin.json references "${path}" but the package has no such file`);
  const sidebar = manifest.extensionPoints.sidebar?.entry;
  if (sidebar && !files.has(sidebar)) {
    throw new PackageFault(`sidebar entry "${sidebar}" is missing from the package`);
  }
  const { background } = manifest;
  if (background && !files.has(background)) {
    throw new PackageFault(`background script "${background}" is missing from the package`);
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
    throw new PackageFault("signature.json is not valid JSON");
  }
  if (!isPackageSignature(signature)) throw new PackageFault("signature.json is malformed");
  if (signature.keyId === key.packageKeyId) {
    const fault = await packageSignatureFault(files, signature, key.packagePublicKeyPem);
    if (fault) {
      throw new PackageFault(
        `signature verification failed (${fault}) — the package was altered after signing`,
      );
    }
  }
  return signature.keyId;
}
