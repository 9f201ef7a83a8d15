import type { KillSwitchStatus, PluginRecord } from "../../../common/records/plugins";
import { nowIso } from "../../../core/ids";
import type { MailDb } from "../../../core/mailDb";
import type { InstalledPlugins } from "../host/installed";
import {
  findWithdrawalReason,
  isNotOlder,
  type KillSwitchDocument,
  type RegistryDocuments,
} from "./documents";

const KILL_SWITCH_KEY = "plugins.killswitch";
const CHECKED_AT = "plugins.killswitch.checkedAt";

/**
 * The registry's list of versions that must not run. The last good list applies until a newer one arrives.
 */
export class KillSwitch {
  private current: KillSwitchDocument | null = null;
  private checkedAt: string | null = null;

  constructor(
    private readonly store: MailDb,
    private readonly installed: InstalledPlugins,
    private readonly documents: RegistryDocuments,
  ) {}

  /** Loads the stored list before any plug-in runs; needs no network. */
  load(): void {
    this.current = this.store.getKv<KillSwitchDocument | null>(KILL_SWITCH_KEY, null);
    this.checkedAt = this.store.getKv<string | null>(CHECKED_AT, null);
    this.apply();
  }

  async check(): Promise<KillSwitchStatus> {
    const next = await this.documents.fetchKillSwitch().catch(() => null);
    if (next && isNotOlder(next, this.current)) {
      this.current = next;
      this.checkedAt = nowIso();
      this.store.setKv(KILL_SWITCH_KEY, next);
      this.store.setKv(CHECKED_AT, this.checkedAt);
      this.apply();
    }
    return this.status();
  }

  status(): KillSwitchStatus {
    const killed = this.installed.list().filter(({ killedReason }) => killedReason !== null);
    return {
      checkedAt: this.checkedAt,
      killed: killed.map(({ id }) => id),
      registryUrl: this.documents.registryUrl,
    };
  }

  getWithdrawalReason = (plugin: Pick<PluginRecord, "id" | "version">): string | null =>
    findWithdrawalReason(this.current, plugin);

  private apply(): void {
    if (!this.current) return;
    for (const plugin of this.installed.list()) {
      const reason = this.getWithdrawalReason(plugin);
      if (reason !== plugin.killedReason) this.installed.setKilled(plugin, reason);
    }
  }
}
