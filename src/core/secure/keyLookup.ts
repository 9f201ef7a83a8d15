import { createHash } from "node:crypto";
import { publicFetch, type RestrictedFetch } from "../publicFetch";
import { readBytes } from "../readResponse";
import type { MailCrypto } from "./mailCrypto";
import type { PgpKeyInfo } from "./pgpKeys";

interface FoundKey {
  source: "wkd" | "hkp";
  info: PgpKeyInfo;
}

const RESPONSE_TIMEOUT_MS = 6000;
const KEY_SERVER = "https://keys.openpgp.org/vks/v1/by-email/";
const Z_BASE_32 = "ybndrfg8ejkmcpqxot1uwisza345h769";

/** The Web Key Directory's advanced address, then its direct one. */
export function wkdUrls(email: string): string[] {
  const [, local, domain] = /^(.+)@([^@]+)$/.exec(email.toLowerCase()) ?? [];
  if (!local || !domain) return [];
  const hash = zBase32(createHash("sha1").update(local).digest());
  const query = `?l=${encodeURIComponent(local)}`;
  return [
    `https://openpgpkey.${domain}/.well-known/openpgpkey/${domain}/hu/${hash}${query}`,
    `https://${domain}/.well-known/openpgpkey/hu/${hash}${query}`,
  ];
}

/**
 * Looks for a person's OpenPGP keys in the directory of their domain and on the public key server. Never fails: a
 * source without a readable key is left out.
 */
export async function lookupKey(
  email: string,
  readKeyInfo: MailCrypto["pgpKeyInfo"],
  fetchImpl = publicFetch,
): Promise<FoundKey[]> {
  const ask = (urls: string[]) => firstKey(urls, readKeyInfo, fetchImpl);
  const found: FoundKey[] = [];
  const directoryKey = await ask(wkdUrls(email));
  if (directoryKey?.userIds.some((id) => id.email === email.toLowerCase())) {
    found.push({ source: "wkd", info: directoryKey });
  }
  const serverKey = await ask([KEY_SERVER + encodeURIComponent(email.toLowerCase())]);
  if (serverKey && found[0]?.info.fingerprint !== serverKey.fingerprint) {
    found.push({ source: "hkp", info: serverKey });
  }
  return found;
}

async function firstKey(
  urls: string[],
  readKeyInfo: MailCrypto["pgpKeyInfo"],
  fetchImpl: RestrictedFetch,
): Promise<PgpKeyInfo | null> {
  for (const url of urls) {
    const key = await fetchKey(url, fetchImpl).catch(() => null);
    const info = key && (await readKeyInfo(key).catch(() => null));
    if (info) return info;
  }
  return null;
}

async function fetchKey(url: string, fetchImpl: RestrictedFetch): Promise<string | Uint8Array | null> {
  const response = await fetchImpl(url, {
    headers: { accept: "application/pgp-keys, application/octet-stream, text/plain" },
    signal: AbortSignal.timeout(RESPONSE_TIMEOUT_MS),
  });
  if (!response.ok) return null;
  const body = await readBytes(response);
  return body.includes("-----BEGIN PGP") ? body.toString("utf8") : body;
}

function zBase32(bytes: Uint8Array): string {
  const bits = [...bytes].map((byte) => byte.toString(2).padStart(8, "0")).join("");
  return (bits.match(/.{1,5}/g) ?? [])
    .map((group) => Z_BASE_32[Number.parseInt(group.padEnd(5, "0"), 2)])
    .join("");
}
