import type { MailDb } from "../../../core/mailDb";
import { type HostMethods, invalid, method } from "./method";
import { anything, noParameters, parameters, text } from "./parameters";

export const STORAGE_VALUE_MAX = 262_144;
const STORAGE_QUOTA = 5 * 1024 * 1024;

const key = text("key", 128);

/**
 * A plug-in's own values, stored on this computer and synced to others if its manifest says so. `null`: no permission
 * is needed.
 */
export function storageMethods(
  { plugins }: MailDb,
  onValueChanged: (pluginId: string, key: string) => void,
): HostMethods {
  return {
    "storage.get": method(null, "anytime", parameters("storage", { key }), (params, { plugin }) =>
      plugins.readValue(plugin.id, params.key),
    ),
    "storage.set": method(
      null,
      "anytime",
      parameters("storage", { key, value: anything }),
      (params, { plugin }) => {
        const written = JSON.stringify(params.value ?? null);
        if (written.length > STORAGE_VALUE_MAX) throw invalid(`value exceeds ${STORAGE_VALUE_MAX} bytes`);
        // The key's current value still counts towards the quota.
        const bytes = plugins.countValueBytes(plugin.id) + Buffer.byteLength(written);
        if (bytes > STORAGE_QUOTA) throw invalid("storage quota exceeded (5 MB)");
        plugins.writeValue(plugin.id, params.key, params.value);
        onValueChanged(plugin.id, params.key);
      },
    ),
    "storage.delete": method(null, "anytime", parameters("storage", { key }), (params, { plugin }) => {
      plugins.deleteValue(plugin.id, params.key);
      onValueChanged(plugin.id, params.key);
    }),
    "storage.keys": method(null, "anytime", noParameters, (_, { plugin }) =>
      plugins.listValueKeys(plugin.id),
    ),
  };
}
