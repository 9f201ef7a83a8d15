import { readFileSync } from "node:fs";
import { keyIdOfPublicKey } from "../../core/signedDocument";

/** The trusted signing keys: one for packages, one for the registry's documents. */
export interface TrustedKeys {
  packageKeyId: string;
  packagePublicKeyPem: string;
  registryPublicKeyPem: string;
}

/** The keys of this build. If you run your own registry, sign with your own keys and put them here. */
const PACKAGE_KEY = `-----BEGIN PUBLIC KEY-----
MCowBQYDK2VwAyEAAuCEzuK3kOJql58YodQFBIJD4TyLGyH1oCcuDryuSHM=
-----END PUBLIC KEY-----
`;
const REGISTRY_KEY = `-----BEGIN PUBLIC KEY-----
MCowBQYDK2VwAyEABpnQfInjurhfRygONimYD2SnTcNLR/ryGrOJO2KIRDY=
-----END PUBLIC KEY-----
`;

export const PLUGIN_TRUSTED_KEYS = trustedKeys(PACKAGE_KEY, REGISTRY_KEY);

/** A development build can be given other keys in a JSON file; omitted keys keep their defaults. */
export function resolveTrustedKeys(file: string | null): TrustedKeys {
  if (!file) return PLUGIN_TRUSTED_KEYS;
  try {
    const { packagePublicKeyPem, registryPublicKeyPem } = JSON.parse(readFileSync(file, "utf8"));
    const keys = trustedKeys(packagePublicKeyPem ?? PACKAGE_KEY, registryPublicKeyPem ?? REGISTRY_KEY);
    console.warn("[main] plugin trust keys overridden by NUVELOMAIL_PLUGIN_TRUST (development build)");
    return keys;
  } catch (error) {
    console.error(`[main] NUVELOMAIL_PLUGIN_TRUST ignored: ${(error as Error).message}`);
    return PLUGIN_TRUSTED_KEYS;
  }
}

function trustedKeys(packagePublicKeyPem: string, registryPublicKeyPem: string): TrustedKeys {
  // Throws if this isn't a public key.
  keyIdOfPublicKey(registryPublicKeyPem);
  return { packageKeyId: keyIdOfPublicKey(packagePublicKeyPem), packagePublicKeyPem, registryPublicKeyPem };
}
