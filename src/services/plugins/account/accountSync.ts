import { Refusal } from "../../../common/codedError";
import type {
  PluginAccountState,
  PluginRecord,
  PluginRestoreResult,
  RestoreConsent,
} from "../../../common/records/plugins";
import { nowIso } from "../../../core/ids";
import type { MailDb } from "../../../core/mailDb";
import { Rounds } from "../../../core/rounds";
import { inBackground } from "../../../engine/context";
import { STORAGE_VALUE_MAX } from "../api/storage";
import type { InstalledPlugins } from "../host/installed";
import type { PluginInstaller } from "../pluginInstaller";
import type { Catalogue } from "../registry/catalogue";
import type { KillSwitch } from "../registry/killSwitch";
import type { PluginAccount } from "./account";
import { AccountPlugins } from "./accountPlugins";
import { SyncMarks } from "./syncMarks";
import {
  isWithinConsent,
  offerKey,
  parseRestoreConsent,
  planSync,
  type SyncedPluginRecord,
  syncableSettings,
  syncsWithAccount,
} from "./syncPlan";

const PUSH_AFTER_MS = 1200;
const GAP_MS = 20_000;

interface SyncServices {
  account: PluginAccount;
  installed: InstalledPlugins;
  installer: PluginInstaller;
  catalogue: Catalogue;
  killSwitch: KillSwitch;
  appVersion: string;
  setEnabled(id: string, enabled: boolean): void;
  /** Notifies the window that the account's state has changed. */
  onChange(): void;
}

/** Keeps the plug-ins on the user's computers in sync through the account. */
export class AccountSync {
  /** A plug-in's mark is its timestamp in the account at the last sync; a dirty plug-in has changes to send. */
  private readonly marks: SyncMarks;
  private readonly remote: AccountPlugins;
  private readonly timers = new Map<string, NodeJS.Timeout>();
  private readonly pushes = new Map<string, Rounds>();
  private running: Promise<PluginAccountState> | null = null;
  private startedAt = Number.NEGATIVE_INFINITY;

  constructor(
    private readonly store: MailDb,
    private readonly services: SyncServices,
  ) {
    this.marks = new SyncMarks(store);
    this.remote = new AccountPlugins(services.account);
  }

  /** Records a local change to a plug-in. While signed out, it waits for the next sign-in. */
  recordChange(id: string): void {
    const { account, installed } = this.services;
    const plugin = installed.get(id);
    if (!plugin || !syncsWithAccount(plugin)) return;
    this.marks.markDirty(id);
    if (!account.signedIn) return;
    clearTimeout(this.timers.get(id));
    const push = () => {
      this.timers.delete(id);
      // A change that isn't sent stays marked, and goes with a later sync.
      this.push(id).catch(() => {});
    };
    this.timers.set(id, setTimeout(push, PUSH_AFTER_MS));
  }

  recordRemoval(plugin: PluginRecord): void {
    if (!syncsWithAccount(plugin)) return;
    this.marks.clearDirty(plugin.id);
    this.marks.setMark(plugin.id, null);
    this.push(plugin.id).catch(() => {});
  }

  /** Throttled unless forced. Calls made during a sync share it. */
  async sync({ force = false } = {}): Promise<PluginAccountState> {
    const { account } = this.services;
    if (!account.signedIn) return account.state();
    if (this.running) return this.running;
    if (!force && Date.now() - this.startedAt < GAP_MS) return account.state();
    this.startedAt = Date.now();
    this.running = this.run().finally(() => {
      this.running = null;
    });
    return this.running;
  }

  async restore(given: RestoreConsent[]): Promise<PluginRestoreResult> {
    const { account, installed } = this.services;
    account.requireSignedIn();
    const consents = parseRestoreConsent(given);
    if (consents.length === 0) throw new Refusal("consent-required");
    const records = await this.remote.list();
    const result: PluginRestoreResult = { restored: [], failed: [] };
    for (const consent of consents) {
      const { id } = consent;
      try {
        await this.restoreOne(consent);
        const record = records.find((record) => record.id === id);
        if (record) this.apply(record);
        result.restored.push(id);
      } catch (error) {
        result.failed.push({ id, error: (error as Error).message });
      }
    }
    account.restoreOffers = account.restoreOffers.filter(({ id }) => !result.restored.includes(id));
    if (result.failed.some(({ error }) => error === "consent-changed")) {
      inBackground(() => this.sync({ force: true }));
    }
    installed.announceChange();
    this.services.onChange();
    return result;
  }

  /** The offers come back when their plug-ins change in the account. */
  async dismissOffers(): Promise<PluginAccountState> {
    const { account, onChange } = this.services;
    const offered = account.restoreOffers.map(({ id }) => id);
    account.restoreOffers = [];
    onChange();
    const records = await this.remote.list().catch(() => []);
    this.marks.dismiss(records.filter(({ id }) => offered.includes(id)).map(offerKey));
    return account.state();
  }

  /** Changes that weren't sent go out with the next sync. */
  stop(): void {
    for (const timer of this.timers.values()) clearTimeout(timer);
    this.timers.clear();
  }

  private async run(): Promise<PluginAccountState> {
    const { account, installed, catalogue, killSwitch, appVersion, onChange } = this.services;
    try {
      if (catalogue.isMissing) await catalogue.refresh();
      const plan = planSync({
        remote: await this.remote.list(),
        installed: installed.list(),
        marks: this.marks.markById,
        dirty: this.marks.dirtyIds,
        dismissed: this.marks.dismissedOffers,
        catalogue: catalogue.entries,
        isWithdrawn: (plugin) => killSwitch.getWithdrawalReason(plugin) !== null,
        appVersion,
        locale: this.store.getSettings().locale,
      });
      for (const record of plan.apply) this.apply(record);
      for (const { id } of plan.push) await this.push(id).catch(() => {});
      account.restoreOffers = plan.restore;
      account.syncError = null;
      account.lastSyncAt = nowIso();
      if (plan.apply.length > 0) installed.announceChange();
    } catch (error) {
      account.syncError = error instanceof Refusal ? error.message : "offline";
    }
    onChange();
    return account.state();
  }

  /** One push at a time per plug-in; a call during a push causes another one after it. */
  private push(id: string): Promise<void> {
    const rounds = this.pushes.get(id) ?? new Rounds(() => this.pushNow(id));
    this.pushes.set(id, rounds);
    return rounds.run();
  }

  /** Updates the account's record to match the local state. */
  private async pushNow(id: string): Promise<void> {
    const { account, installed } = this.services;
    if (!account.signedIn) return;
    const plugin = installed.get(id);
    if (!plugin) return this.remote.remove(id);
    if (!syncsWithAccount(plugin)) return;
    const { version, enabled, manifest } = plugin;
    const change = this.marks.changeCount(id);
    const settings = syncableSettings(manifest, (key) => this.store.plugins.readValue(id, key));
    const updatedAt = await this.remote.put(id, { version, enabled, settings });
    // Any change made since then still has to be sent.
    if (change === this.marks.changeCount(id)) this.marks.clearDirty(id);
    if (updatedAt !== null) this.marks.setMark(id, updatedAt);
  }

  private apply(record: SyncedPluginRecord): void {
    const { installed, setEnabled } = this.services;
    const plugin = installed.get(record.id);
    if (!plugin) return;
    const keys = plugin.manifest.syncStorage ?? [];
    for (const [key, value] of Object.entries(record.settings ?? {})) {
      const isSound = keys.includes(key) && JSON.stringify(value).length <= STORAGE_VALUE_MAX;
      if (isSound) this.store.plugins.writeValue(plugin.id, key, value);
    }
    if (record.enabled !== plugin.enabled && plugin.killedReason === null) {
      setEnabled(plugin.id, record.enabled);
    }
    this.marks.setMark(plugin.id, record.updatedAt);
  }

  private async restoreOne(consent: RestoreConsent): Promise<void> {
    const { account, installer } = this.services;
    if (!account.restoreOffers.some(({ id }) => id === consent.id)) throw new Refusal("not-offered");
    const { token, manifest } = await installer.inspectCatalog(consent.id);
    if (!isWithinConsent(consent, manifest)) {
      installer.cancel(token);
      throw new Refusal("consent-changed");
    }
    await installer.install(token);
  }
}
