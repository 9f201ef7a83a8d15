import { z } from "zod";
import { Refusal } from "../../../common/codedError";
import type { PluginAccount } from "./account";
import type { SyncedPluginRecord } from "./syncPlan";

const PATH = "/v1/account/plugins";

const syncedPlugin = z.object({
  id: z.string(),
  version: z.string(),
  enabled: z.boolean().catch(true),
  settings: z.record(z.string(), z.unknown()).nullable().catch(null),
  updatedAt: z.string().catch(""),
});

/** The list of plug-ins that the account keeps. */
export class AccountPlugins {
  constructor(private readonly account: PluginAccount) {}

  async list(): Promise<SyncedPluginRecord[]> {
    const { status, json } = await this.account.call("GET", PATH);
    if (status === 503) throw new Refusal("unavailable");
    if (status !== 200) throw new Refusal(`http-${status}`);
    const plugins = (json as { plugins?: unknown } | null)?.plugins;
    return Array.isArray(plugins) ? plugins.flatMap((given) => syncedPlugin.safeParse(given).data ?? []) : [];
  }

  /** Returns the service's timestamp for the write; null when it doesn't know the plug-in. */
  async put(
    id: string,
    record: Pick<SyncedPluginRecord, "version" | "enabled" | "settings">,
  ): Promise<string | null> {
    const { status, json } = await this.account.call("PUT", pathOf(id), record);
    if (status === 404) return null;
    if (status !== 200) throw new Refusal(`http-${status}`);
    return syncedPlugin.safeParse(json).data?.updatedAt ?? null;
  }

  async remove(id: string): Promise<void> {
    const { status } = await this.account.call("DELETE", pathOf(id));
    if (status !== 200 && status !== 404) throw new Refusal(`http-${status}`);
  }
}

const pathOf = (id: string) => `${PATH}/${encodeURIComponent(id)}`;
