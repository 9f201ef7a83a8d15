import type { SecretStore } from "../../../core/secrets/secretStore";
import { type HostMethods, invalid, method } from "./method";
import { parameters, text } from "./parameters";

const SECRETS_MAX = 64 * 1024;

const key = text("key", 128);

/** Each plug-in has one protected entry that holds all its secrets. */
export const secretsRef = (pluginId: string): string => `plugin-secrets.${pluginId}`;

/** Tokens and keys of a plug-in. They never leave this computer. */
export function secretsMethods(secrets: SecretStore): HostMethods {
  function read(pluginId: string): Map<string, string> {
    const entries = secrets.getJson<Record<string, string>>(secretsRef(pluginId));
    return new Map(typeof entries === "object" && entries !== null ? Object.entries(entries) : []);
  }

  function write(pluginId: string, entries: Map<string, string>): void {
    const written = JSON.stringify(Object.fromEntries(entries));
    if (written.length > SECRETS_MAX) throw invalid("secrets quota exceeded (64 KB)");
    const ref = secretsRef(pluginId);
    // An unreadable entry is set aside: it may become readable again, for example when the keyring is back.
    if (secrets.read(ref).state === "unreadable") secrets.quarantine(ref, String(Date.now()));
    secrets.set(ref, written);
  }

  // The permission is null: every plug-in may call these methods.
  // Error messages about the parameters call them "storage", as those of the storage methods do.
  return {
    "secrets.get": method(
      null,
      "anytime",
      parameters("storage", { key }),
      (params, { plugin }) => read(plugin.id).get(params.key) ?? null,
    ),
    "secrets.set": method(
      null,
      "anytime",
      parameters("storage", { key, value: text("value", 16_384) }),
      (params, { plugin }) => write(plugin.id, read(plugin.id).set(params.key, params.value)),
    ),
    "secrets.delete": method(null, "anytime", parameters("storage", { key }), (params, { plugin }) => {
      const entries = read(plugin.id);
      if (entries.delete(params.key)) write(plugin.id, entries);
    }),
  };
}
