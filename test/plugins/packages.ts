import { generateKeyPairSync, type KeyObject, sign } from "node:crypto";
import { crc32, deflateRawSync } from "node:zlib";
import type { PluginManifest } from "../../src/common/records/plugins";
import { canonicalJson, keyIdOfPublicKey, sha256Hex } from "../../src/core/signedDocument";
import { packageDigest } from "../../src/services/plugins/package/signature";
import type { TrustedKeys } from "../../src/services/plugins/trust";

/** Packages and documents as the registry makes them, signed with keys of the tests. */

const pair = generateKeyPairSync("ed25519");
const publicKey = pair.publicKey.export({ type: "spki", format: "pem" }).toString();

export const TEST_KEYS: TrustedKeys = {
  packageKeyId: keyIdOfPublicKey(publicKey),
  packagePublicKeyPem: publicKey,
  registryPublicKeyPem: publicKey,
};

export const aManifest = (changes: Partial<PluginManifest> = {}) => ({
  id: "com.example.sums",
  name: "Sums",
  version: "1.0.0",
  publisher: { name: "Example" },
  description: "Adds things up",
  apiVersion: "1.0.0",
  permissions: [],
  extensionPoints: {},
  ...changes,
});

export type Files = Record<string, string | Buffer>;

export const withManifest = (changes: Partial<PluginManifest> = {}, files: Files = {}): Files => ({
  "plugin.json": JSON.stringify(aManifest(changes)),
  ...(changes.background && { [changes.background]: "" }),
  ...files,
});

export async function signedPackage(
  files: Files,
  { key = pair.privateKey, keyId = TEST_KEYS.packageKeyId } = {},
) {
  const entries = Object.entries(files).map(([name, data]) => [name, Buffer.from(data)] as const);
  const digest = await packageDigest(new Map(entries));
  const signature = {
    v: 1,
    alg: "Ed25519",
    keyId,
    publisher: "Example",
    signature: sign(null, Buffer.from(digest), key).toString("base64url"),
    digest: sha256Hex(digest),
  };
  return zip({ ...files, "signature.json": JSON.stringify(signature) });
}

export function signedDocument(body: unknown, key: KeyObject = pair.privateKey) {
  const signature = sign(null, Buffer.from(canonicalJson(body)), key).toString("base64url");
  return { body, sig: { alg: "Ed25519", signature } };
}

/** False values for an archive to declare for an entry. */
export interface ZipLie {
  flags?: number;
  method?: number;
  crc?: number;
  size?: number;
  offset?: number;
}

export function zip(files: Files, lies: Record<string, ZipLie> = {}): Buffer {
  const local: Buffer[] = [];
  const central: Buffer[] = [];
  let offset = 0;
  for (const [name, content] of Object.entries(files)) {
    const data = Buffer.from(content);
    const packed = deflateRawSync(data);
    const lie = lies[name] ?? {};
    const path = Buffer.from(name);
    // As with a data descriptor: sizes and checksum are only in the directory.
    const header = Buffer.alloc(30);
    header.writeUInt32LE(0x04034b50, 0);
    header.writeUInt16LE(path.length, 26);
    const entry = Buffer.alloc(46);
    entry.writeUInt32LE(0x02014b50, 0);
    entry.writeUInt16LE(lie.flags ?? 8, 8);
    entry.writeUInt16LE(lie.method ?? 8, 10);
    entry.writeUInt32LE(lie.crc ?? crc32(data), 16);
    entry.writeUInt32LE(packed.length, 20);
    entry.writeUInt32LE(lie.size ?? data.length, 24);
    entry.writeUInt16LE(path.length, 28);
    entry.writeUInt32LE(lie.offset ?? offset, 42);
    local.push(header, path, packed);
    central.push(entry, path);
    offset += header.length + path.length + packed.length;
  }
  const directory = Buffer.concat(central);
  const end = Buffer.alloc(22);
  end.writeUInt32LE(0x06054b50, 0);
  end.writeUInt16LE(Object.keys(files).length, 10);
  end.writeUInt32LE(directory.length, 12);
  end.writeUInt32LE(offset, 16);
  return Buffer.concat([...local, directory, end]);
}
