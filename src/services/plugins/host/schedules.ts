import type { PluginRecord } from "../../../common/records/plugins";
import { MINUTE_MS } from "../../../common/time";
import { nowIso } from "../../../core/ids";
import type { MailDb } from "../../../core/mailDb";
import { LOCKED_ERROR, type PluginFailures } from "./failures";
import type { Hooks } from "./hooks";
import { canReceiveEvent, type InstalledPlugins } from "./installed";

const RUN_TIMEOUT_MS = 60_000;

/** When a schedule last ran, or was first seen. */
const lastRunKey = (pluginId: string, scheduleId: string) => `plugins.schedule.${pluginId}.${scheduleId}`;

/** Runs the plug-ins' periodic tasks. If runs were missed while the program was closed, the task runs once to catch up. */
export class Schedules {
  private readonly running = new Set<string>();

  constructor(
    private readonly store: MailDb,
    private readonly installed: InstalledPlugins,
    private readonly hooks: Hooks,
    private readonly failures: PluginFailures,
    private readonly isLocked: () => boolean,
  ) {}

  async runDue(): Promise<void> {
    for (const { id, manifest } of this.runnable()) {
      for (const schedule of manifest.extensionPoints.schedules ?? []) {
        if (this.isLocked()) return;
        const key = lastRunKey(id, schedule.id);
        const lastRunAt = this.store.getKv<string | null>(key, null);
        if (lastRunAt === null) this.store.setKv(key, nowIso());
        else if (Date.now() - Date.parse(lastRunAt) >= schedule.intervalMinutes * MINUTE_MS) {
          await this.run(id, schedule.id);
        }
      }
    }
  }

  /** Runs a schedule whether or not it is due. True when the plug-in has completed it. */
  async run(pluginId: string, scheduleId: string): Promise<boolean> {
    const plugin = this.runnable().find(({ id }) => id === pluginId);
    const schedule = plugin?.manifest.extensionPoints.schedules?.find(({ id }) => id === scheduleId);
    const key = lastRunKey(pluginId, scheduleId);
    if (!schedule || this.running.has(key)) return false;
    this.running.add(key);
    try {
      const lastRunAt = this.store.getKv<string | null>(key, null);
      // A run that fails still counts, or it would be tried again every minute.
      this.store.setKv(key, nowIso());
      const { error } = await this.hooks.ask(
        pluginId,
        "schedule",
        { id: scheduleId, lastRunAt },
        RUN_TIMEOUT_MS,
      );
      if (error === LOCKED_ERROR) this.store.setKv(key, lastRunAt);
      else if (error) this.failures.hookFailed(pluginId, "schedule", error, scheduleId);
      return !error;
    } finally {
      this.running.delete(key);
    }
  }

  deleteLastRuns({ id, manifest }: PluginRecord): void {
    for (const schedule of manifest.extensionPoints.schedules ?? []) {
      this.store.setKv(lastRunKey(id, schedule.id), null);
    }
  }

  private runnable(): PluginRecord[] {
    return this.installed.active().filter((plugin) => canReceiveEvent(plugin, "schedule"));
  }
}
