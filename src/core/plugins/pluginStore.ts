import type { PluginPermission } from "../../common/plugins/permissions";
import type { PluginManifest, PluginRecord, PluginSource } from "../../common/records/plugins";
import { nowIso } from "../ids";
import { bool, boolToInt, json, nullableStr, num, parse, type Row, str } from "../store/rows";
import type { Store } from "../store/store";
import { upsertRow } from "../store/writeRow";

/** The fallback for an unreadable manifest: a plug-in that offers nothing and can be removed. */
const unreadableManifest = (row: Row): PluginManifest => ({
  id: str(row.id),
  name: str(row.id),
  version: str(row.version),
  publisher: { name: "" },
  description: "",
  apiVersion: "",
  permissions: [],
  extensionPoints: {},
  allowedDomains: [],
  icons: {},
});

function rowToPlugin(row: Row): PluginRecord {
  return {
    id: str(row.id),
    version: str(row.version),
    manifest: parse(row.manifest_json, unreadableManifest(row)),
    granted: parse<PluginPermission[]>(row.granted_json, []),
    enabled: bool(row.enabled),
    source: str(row.source) as PluginSource,
    path: str(row.path),
    signedBy: nullableStr(row.signed_by),
    installedAt: str(row.installed_at),
    updatedAt: str(row.updated_at),
    killedReason: nullableStr(row.killed_reason),
    lastError: nullableStr(row.last_error),
  };
}

export class PluginStore {
  constructor(private readonly store: Store) {}

  list(): PluginRecord[] {
    return this.store.stmt("SELECT * FROM plugins ORDER BY installed_at").all().map(rowToPlugin);
  }

  get(id: string): PluginRecord | null {
    const row = this.store.stmt("SELECT * FROM plugins WHERE id = ?").get(id);
    return row ? rowToPlugin(row) : null;
  }

  upsert(plugin: PluginRecord): void {
    const row = {
      id: plugin.id,
      version: plugin.version,
      manifest_json: json(plugin.manifest),
      granted_json: json(plugin.granted),
      enabled: boolToInt(plugin.enabled),
      source: plugin.source,
      path: plugin.path,
      signed_by: plugin.signedBy,
      installed_at: plugin.installedAt,
      updated_at: plugin.updatedAt,
      killed_reason: plugin.killedReason,
      last_error: plugin.lastError,
    };
    upsertRow(this.store, "plugins", row, { writeOnce: ["installed_at"] });
  }

  patch(id: string, patch: Partial<PluginRecord>): PluginRecord | null {
    const plugin = this.get(id);
    if (!plugin) return null;
    const patched = { ...plugin, ...patch, id, updatedAt: nowIso() };
    this.upsert(patched);
    return patched;
  }

  delete(id: string): void {
    this.store.stmt("DELETE FROM plugins WHERE id = ?").run(id);
  }

  readValue(pluginId: string, key: string): unknown {
    const row = this.store
      .stmt("SELECT value_json FROM plugin_storage WHERE plugin_id = ? AND key = ?")
      .get(pluginId, key);
    return parse<unknown>(row?.value_json, null);
  }

  writeValue(pluginId: string, key: string, value: unknown): void {
    const row = { plugin_id: pluginId, key, value_json: json(value), updated_at: nowIso() };
    upsertRow(this.store, "plugin_storage", row, { key: ["plugin_id", "key"] });
  }

  deleteValue(pluginId: string, key: string): void {
    this.store.stmt("DELETE FROM plugin_storage WHERE plugin_id = ? AND key = ?").run(pluginId, key);
  }

  deleteAllValues(pluginId: string): void {
    this.store.stmt("DELETE FROM plugin_storage WHERE plugin_id = ?").run(pluginId);
  }

  listValueKeys(pluginId: string): string[] {
    return this.store
      .stmt("SELECT key FROM plugin_storage WHERE plugin_id = ? ORDER BY key")
      .all(pluginId)
      .map((row) => str(row.key));
  }

  /** The bytes that count against a plug-in's quota: keys and values in UTF-8. */
  countValueBytes(pluginId: string): number {
    const row = this.store
      .stmt(
        `SELECT SUM(LENGTH(CAST(key AS BLOB)) + LENGTH(CAST(value_json AS BLOB))) AS bytes
       FROM plugin_storage WHERE plugin_id = ?`,
      )
      .get(pluginId);
    return num(row?.bytes);
  }
}
