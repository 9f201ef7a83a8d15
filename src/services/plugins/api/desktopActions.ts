import { appendFileSync } from "node:fs";
import { writeFile } from "node:fs/promises";
import { basename, join } from "node:path";
import { RateLimit } from "../../../common/plugins/rateLimit";
import type { PluginRecord } from "../../../common/records/plugins";
import type { EngineContext } from "../../../engine/context";
import type { PluginSettings } from "../options";
import { type Caller, notAvailable } from "./method";

/**
 * Opens things outside the window for plug-ins: the browser, notifications, the system's dialogs. A few per
 * minute are enough for honest use; more would let a plug-in take over the user's computer.
 */
export class DesktopActions {
  private readonly limit = new RateLimit();
  private dialogIsOpen = false;

  constructor(
    private readonly context: EngineContext,
    private readonly settings: PluginSettings,
  ) {}

  openLink(address: string, { plugin }: Pick<Caller, "plugin">): void {
    this.enforceRateLimit(plugin);
    const { openExternalLog } = this.settings;
    if (openExternalLog) appendFileSync(openExternalLog, `${JSON.stringify({ url: address })}\n`);
    else this.context.deps.desktop.openUrl(address);
  }

  notify(plugin: PluginRecord, title: string, body: string): void {
    this.enforceRateLimit(plugin);
    this.context.notifier.show(`${plugin.manifest.name}: ${title}`, body);
  }

  async saveFile(plugin: PluginRecord, name: string, bytes: Uint8Array) {
    this.enforceRateLimit(plugin);
    const path = await this.chooseFile(plugin, name);
    if (!path) return { saved: false };
    await writeFile(path, bytes);
    return { saved: true, filename: basename(path) };
  }

  private async chooseFile(plugin: PluginRecord, name: string): Promise<string | null> {
    const { saveFolder } = this.settings;
    if (saveFolder) return join(saveFolder, name);
    if (this.dialogIsOpen) throw notAvailable("another dialog is open");
    this.dialogIsOpen = true;
    try {
      const { dialogs } = this.context.deps.desktop;
      return await dialogs.chooseSavePath({ name, title: `${plugin.manifest.name}: save file` });
    } finally {
      this.dialogIsOpen = false;
    }
  }

  private enforceRateLimit({ id }: PluginRecord): void {
    if (!this.limit.tryUse(id)) throw notAvailable("too many of these within a minute");
  }
}
