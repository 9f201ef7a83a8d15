import { writeFile } from "node:fs/promises";
import { basename, join } from "node:path";
import { RateLimit } from "../../../common/plugins/rateLimit";
import type { PluginRecord } from "../../../common/records/plugins";
import type { Desktop } from "../../../desktop/desktop";
import { type Caller, notAvailable } from "./method";

interface OutsideServices {
  dialogs: Pick<Desktop["dialogs"], "chooseSavePath">;
  openUrl(address: string): void;
  notify(title: string, body: string): void;
  /** Where an automated run saves files without asking. */
  saveFolder: string | null;
}

/**
 * Opens things outside the window for plug-ins: the browser, notifications, the system's dialogs. A few per
 * minute are enough for honest use; more would let a plug-in take over the user's computer.
 */
export class DesktopActions {
  private readonly limit = new RateLimit();
  private dialogIsOpen = false;

  constructor(private readonly services: OutsideServices) {}

  openLink(address: string, { plugin }: Pick<Caller, "plugin">): void {
    this.enforceRateLimit(plugin);
    this.services.openUrl(address);
  }

  notify(plugin: PluginRecord, title: string, body: string): void {
    this.enforceRateLimit(plugin);
    this.services.notify(`${plugin.manifest.name}: ${title}`, body);
  }

  async saveFile(plugin: PluginRecord, name: string, bytes: Uint8Array) {
    this.enforceRateLimit(plugin);
    const path = await this.chooseFile(plugin, name);
    if (!path) return { saved: false };
    await writeFile(path, bytes);
    return { saved: true, filename: basename(path) };
  }

  private async chooseFile(plugin: PluginRecord, name: string): Promise<string | null> {
    const { saveFolder, dialogs } = this.services;
    if (saveFolder) return join(saveFolder, name);
    if (this.dialogIsOpen) throw notAvailable("another dialog is open");
    this.dialogIsOpen = true;
    try {
      return await dialogs.chooseSavePath({ name, title: `${plugin.manifest.name}: save file` });
    } finally {
      this.dialogIsOpen = false;
    }
  }

  private enforceRateLimit({ id }: PluginRecord): void {
    if (!this.limit.tryUse(id)) throw notAvailable("too many of these within a minute");
  }
}
