import type { Emit } from "../../../bridge/contract";
import { Refusal } from "../../../common/codedError";
import { type HostInfo, type PluginSurface, RPC_PROTOCOL } from "../../../common/plugins/messages";
import { nameOfPlugin } from "../../../common/plugins/names";
import { expandGrants, type PluginPermission } from "../../../common/plugins/permissions";
import { PLUGIN_API_VERSION } from "../../../common/plugins/versions";
import type { AiBridge } from "../../../common/records/pluginAi";
import { isActivePlugin, type PluginCommand, type PluginRecord } from "../../../common/records/plugins";
import type { MailDb } from "../../../core/mailDb";
import { invalid } from "../api/method";
import type { PluginTelemetry } from "../registry/telemetry";
import type { BackgroundFrames } from "./backgroundFrames";

const COMMANDS_MAX = 20;

/** The events and hooks that a plug-in can receive, and the permission that each needs. */
const EVENT_PERMISSIONS = {
  messageOpened: "message.current",
  newMail: "mail.metadata",
  beforeSend: "compose.modify",
  sendMime: "compose.mime",
  // Runs one of the plug-in's periodic tasks.
  schedule: "schedule",
} as const satisfies Record<string, PluginPermission>;
export type PluginEvent = keyof typeof EVENT_PERMISSIONS;

export const canReceiveEvent = (plugin: PluginRecord, event: PluginEvent): boolean =>
  expandGrants(plugin.granted).includes(EVENT_PERMISSIONS[event]);

/**
 * The plug-ins on this computer. Their records are read on every use: a plug-in may be switched off between
 * two steps of any operation.
 */
export class InstalledPlugins {
  /** The commands that plug-ins added at run time. */
  private readonly addedCommands = new Map<string, PluginCommand[]>();

  constructor(
    private readonly store: MailDb,
    private readonly emit: Emit,
    private readonly telemetry: PluginTelemetry,
    private readonly ai: AiBridge,
    private readonly frames: BackgroundFrames,
    private readonly appVersion: string,
  ) {}

  /** In the order of installation, which every loop over the plug-ins follows. */
  list = (): PluginRecord[] => this.store.plugins.list().map((plugin) => this.withShownName(plugin));

  get = (id: string): PluginRecord | null => {
    const plugin = this.store.plugins.get(id);
    return plugin && this.withShownName(plugin);
  };

  /**
   * With the name in the user's language as `manifest.name`, so that everything that shows a plug-in calls it the same.
   * A plug-in could otherwise be installed under one name and speak under another.
   */
  private withShownName(plugin: PluginRecord): PluginRecord {
    const { manifest } = plugin;
    if (!manifest.localized) return plugin;
    const name = nameOfPlugin(manifest, this.store.getSettings().locale);
    return { ...plugin, manifest: { ...manifest, name } };
  }

  active(): PluginRecord[] {
    return this.list().filter(isActivePlugin);
  }

  hostInfo(plugin: PluginRecord): HostInfo {
    return {
      nuvelo: RPC_PROTOCOL,
      type: "welcome",
      pluginId: plugin.id,
      hostApiVersion: PLUGIN_API_VERSION,
      granted: expandGrants(plugin.granted),
      locale: this.store.getSettings().locale,
      theme: "light",
      appVersion: this.appVersion,
    };
  }

  put(plugin: PluginRecord): void {
    const isUpdate = this.get(plugin.id) !== null;
    this.store.plugins.upsert(plugin);
    this.clearRuntimeState(plugin.id);
    this.telemetry.record(plugin, isUpdate ? "update" : "install");
    this.announceChange();
    const text = `${this.withShownName(plugin).manifest.name} ${plugin.version}`;
    this.emit("plugins:notice", { pluginId: plugin.id, kind: isUpdate ? "updated" : "installed", text });
  }

  remove(plugin: PluginRecord): void {
    this.store.plugins.delete(plugin.id);
    this.clearRuntimeState(plugin.id);
    this.telemetry.record(plugin, "uninstall");
    this.announceChange();
  }

  /** Null for an id that is not installed. */
  setEnabled(id: string, enabled: boolean): PluginRecord | null {
    const before = this.get(id);
    const after = this.store.plugins.patch(id, { enabled, lastError: null });
    if (!enabled) this.clearRuntimeState(id);
    if (after && before?.enabled !== enabled) this.telemetry.record(after, enabled ? "enable" : "disable");
    this.announceChange();
    return after;
  }

  setPermission(id: string, permission: PluginPermission, isGranted: boolean): PluginRecord | null {
    const plugin = this.get(id);
    if (!plugin) return null;
    if (isGranted && !plugin.manifest.permissions.includes(permission)) {
      throw new Refusal("permission-not-requested");
    }
    const others = plugin.granted.filter((held) => held !== permission);
    const granted = isGranted ? [...new Set([...plugin.granted, permission])] : others;
    const after = this.store.plugins.patch(id, { granted })!;
    this.announceChange();
    this.sendEvent(after, "contextChanged", this.hostInfo(after));
    return after;
  }

  /** Stops a plug-in whose version the registry has withdrawn, and says why. Null lets it run again. */
  setKilled(plugin: PluginRecord, killedReason: string | null): void {
    this.store.plugins.patch(plugin.id, { killedReason });
    if (killedReason !== null) {
      this.clearRuntimeState(plugin.id);
      if (plugin.killedReason === null) this.telemetry.record(plugin, "killed");
      const text = `${plugin.manifest.name}: ${killedReason}`;
      this.emit("plugins:notice", { pluginId: plugin.id, kind: "killed", text });
    }
    this.announceChange();
  }

  setLastError(id: string, lastError: string): void {
    this.store.plugins.patch(id, { lastError });
    this.announceChange();
  }

  /** Switches off a plug-in that keeps failing; only the user can switch it on again. */
  turnOff(plugin: PluginRecord): void {
    this.store.plugins.patch(plugin.id, { enabled: false });
    this.clearRuntimeState(plugin.id);
    this.announceChange();
    this.emit("plugins:notice", { pluginId: plugin.id, kind: "autodisabled", text: plugin.manifest.name });
  }

  /** Hands an event to the frames of a plug-in, or to those on one surface only. */
  sendEvent(plugin: PluginRecord, event: string, payload: unknown, surfaces?: PluginSurface[]): void {
    const message = { nuvelo: RPC_PROTOCOL, type: "event", event, payload } as const;
    this.emit("plugins:event", { pluginId: plugin.id, message, ...(surfaces && { surfaces }) });
  }

  commands(): PluginCommand[] {
    return this.active().flatMap(({ id: pluginId, manifest }) => {
      const declared = (manifest.extensionPoints.commands ?? []).map(({ id, title, shortcut }) => ({
        pluginId,
        id,
        title,
        ...(shortcut && { shortcut }),
      }));
      const added = this.addedCommands.get(pluginId) ?? [];
      return [...declared, ...added.filter(({ id }) => !declared.some((command) => command.id === id))];
    });
  }

  addCommand(command: PluginCommand): void {
    const others = (this.addedCommands.get(command.pluginId) ?? []).filter(({ id }) => id !== command.id);
    if (others.length >= COMMANDS_MAX) throw invalid("too many commands");
    this.addedCommands.set(command.pluginId, [...others, command]);
  }

  announceChange(): void {
    this.emit("plugins:changed", {});
  }

  /** Forgets the plug-in's current run: its background frame, AI tools and added commands. */
  private clearRuntimeState(id: string): void {
    this.frames.markStopped(id);
    this.ai.unregisterTools(id);
    this.addedCommands.delete(id);
  }
}
