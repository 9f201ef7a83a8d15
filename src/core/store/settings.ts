import { HOSTS, isLegacyUrl } from "../../common/hosts";
import { type AppSettings, DEFAULT_SETTINGS } from "../../common/records/settings";
import { clampTransparency, THEME_MODES } from "../../common/theme";
import { json, parse } from "./rows";
import type { Store } from "./store";
import { upsertRow } from "./writeRow";

const SETTINGS_KEY = "app";

type UnknownRecord = Record<string, unknown>;

const isRecord = (value: unknown): value is UnknownRecord =>
  typeof value === "object" && value !== null && !Array.isArray(value);

/** The stored record, with defaults for what it lacks. The same goes for the records in it. */
function withDefaults<T extends object>(defaults: T, stored: unknown): T {
  const record: UnknownRecord = { ...defaults, ...(isRecord(stored) ? stored : {}) };
  for (const [name, value] of Object.entries(defaults)) {
    if (isRecord(value)) record[name] = withDefaults(value, record[name]);
  }
  return record as T;
}

export function getSettings(store: Store): AppSettings {
  const value = getKv<unknown>(store, SETTINGS_KEY, {});
  const stored = migrateHostSettings(migrateThemeSettings(isRecord(value) ? value : {}));
  const settings = withDefaults(structuredClone(DEFAULT_SETTINGS), stored);
  const { ai } = settings;
  // The name of the gateway mode in earlier versions.
  if ((ai.mode as string) === "zm47") ai.mode = "nuvelo";
  ai.byok = ownKeySettings(isRecord(stored.ai) ? stored.ai.byok : undefined);
  return settings;
}

/** A sub-record in the patch replaces the whole sub-record. */
export function setSettings(store: Store, patch: Partial<AppSettings>): AppSettings {
  const merged = migrateThemeSettings({ ...getSettings(store), ...patch } as unknown as UnknownRecord);
  merged.glassTransparency = clampTransparency(merged.glassTransparency);
  setKv(store, SETTINGS_KEY, merged);
  return merged as unknown as AppSettings;
}

/** A small value stored by a service; returns the fallback when it is missing or unreadable. */
export function getKv<T>(store: Store, key: string, fallback: T): T {
  const row = store.stmt("SELECT value_json FROM settings WHERE key = ?").get(key);
  return parse(row?.value_json, fallback);
}

export function setKv(store: Store, key: string, value: unknown): void {
  upsertRow(store, "settings", { key, value_json: json(value) }, { key: ["key"] });
}

export function deleteKv(store: Store, key: string): void {
  store.stmt("DELETE FROM settings WHERE key = ?").run(key);
}

function ownKeySettings(stored: unknown): AppSettings["ai"]["byok"] {
  const merged = withDefaults(DEFAULT_SETTINGS.ai.byok, stored);
  if (!isRecord(stored) || "fallbackToNuvelo" in stored) return merged;
  const { fallbackToZm47, ...rest } = merged as typeof merged & { fallbackToZm47?: unknown };
  return typeof fallbackToZm47 === "boolean" ? { ...rest, fallbackToNuvelo: fallbackToZm47 } : merged;
}

/** Glass was once a theme of its own. */
function migrateThemeSettings(settings: UnknownRecord): UnknownRecord {
  const glassy = { "glassy-white": "light", "glassy-ash": "dark" }[String(settings.theme)];
  if (glassy) {
    const glassTransparency = clampTransparency(settings.glassTransparency);
    return { ...settings, theme: glassy, glass: true, glassTransparency };
  }
  const known = settings.theme === undefined || THEME_MODES.some((mode) => mode === settings.theme);
  return known ? settings : { ...settings, theme: "system" };
}

function migrateHostSettings(settings: UnknownRecord): UnknownRecord {
  const migrated = { ...settings };
  if (isLegacyUrl("tracking", String(settings.trackingServiceUrl ?? ""))) {
    migrated.trackingServiceUrl = HOSTS.tracking;
  }
  if (isRecord(settings.ai) && isLegacyUrl("ai", String(settings.ai.gatewayUrl ?? ""))) {
    migrated.ai = { ...settings.ai, gatewayUrl: HOSTS.ai };
  }
  return migrated;
}
