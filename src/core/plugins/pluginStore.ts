import type { PluginPermission } from "../../common/plugins/permissions";
import type { PluginManifest, PluginRecord, PluginSource } from "../../common/records/plugins";
import { nowIso } from "../ids";
import { bool, boolToInt, json, nullableStr, num, parse, type Row, str } from "../store/rows";
import type { Store } from "../store/store";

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
    this.store
      .stmt(
        `INSERT INTO plugins (id, version, manifest_json, granted_json, enabled, source, path, signed_by,
         installed_at, updated_at, killed_reason, last_error)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)
       ON CONFLICT (id) DO UPDATE SET
         version = excluded.version, manifest_json = excluded.manifest_json,
         granted_json = excluded.granted_json, enabled = excluded.enabled, source = excluded.source,
         path = excluded.path, signed_by = excluded.signed_by, updated_at = excluded.updated_at,
         killed_reason = excluded.killed_reason, last_error = excluded.last_error`,
      )
      .run(
        plugin.id,
        plugin.version,
        json(plugin.manifest),
        json(plugin.granted),
        boolToInt(plugin.enabled),
        plugin.source,
        plugin.path,
        plugin.signedBy,
        plugin.installedAt,
        plugin.updatedAt,
        plugin.killedReason,
        plugin.lastError,
      );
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
    this.store
      .stmt(
        `INSERT INTO plugin_storage (plugin_id, key, value_json, updated_at) VALUES (?, ?, ?, ?)
       ON CONFLICT (plugin_id, key) DO UPDATE SET value_json = excluded.value_json,
         updated_at = excluded.updated_at`,
      )
      .run(pluginId, key, json(value), nowIso());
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
