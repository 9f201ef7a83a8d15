import { randomBytes } from "node:crypto";
import { readFile, stat } from "node:fs/promises";
import { resolve } from "node:path";
import { Refusal } from "../../common/codedError";
import { isAllowedHost } from "../../common/plugins/domains";
import { appVersionSatisfied } from "../../common/plugins/versions";
import type { InstallPreview, PluginRecord } from "../../common/records/plugins";
import { SerialQueue } from "../../common/serialQueue";
import { nowIso } from "../../core/ids";
import type { Dialogs } from "../../desktop/desktop";
import type { InstalledPlugins } from "./host/installed";
import { downloadPackage } from "./package/download";
import { type LoadedPackage, loadDevPackage, openPackage } from "./package/loadPackage";
import { MANIFEST_FILE } from "./package/manifest";
import type { PluginFiles } from "./package/pluginFiles";
import { readFolder } from "./package/readFolder";
import { fingerprint } from "./package/signature";
import type { Catalogue } from "./registry/catalogue";
import type { RegistryDocuments } from "./registry/documents";
import type { KillSwitch } from "./registry/killSwitch";
import { PLUGIN_TRUSTED_KEYS, type TrustedKeys } from "./trust";

const PACKAGE_MAX = 50 * 1024 * 1024;

interface PendingInstall {
  pkg: LoadedPackage;
  /** The developer's folder that it is served from. */
  folder: string | null;
  isUpdate: boolean;
}

interface InstallServices {
  installed: InstalledPlugins;
  files: PluginFiles;
  catalogue: Catalogue;
  documents: RegistryDocuments;
  killSwitch: KillSwitch;
  dialogs: Pick<Dialogs, "chooseFiles" | "chooseFolder">;
  trust: TrustedKeys;
  appVersion: string;
  /** Throws when the user must sign in first. */
  requireAccount(): void;
  developerMode(): boolean;
  /** Deletes what the plug-in has stored, including its sign-ins. */
  deleteData(plugin: PluginRecord): Promise<void>;
}

/**
 * Installs plug-ins in two steps: the first inspects the plug-in and shows it to the user, the second
 * installs exactly that. Errors begin with a short code that the window has a text for.
 */
export class PluginInstaller {
  private readonly pending = new Map<string, PendingInstall>();
  private readonly queue = new SerialQueue();

  constructor(private readonly services: InstallServices) {}

  async inspectPackage(filePath?: string): Promise<InstallPreview | null> {
    const filters = [{ name: "Nuvelo Mail plugin", extensions: ["nuveloplugin", "zip"] }];
    const path = filePath ?? (await this.services.dialogs.chooseFiles({ filters }))[0];
    if (!path) return null;
    if ((await stat(path)).size > PACKAGE_MAX) {
      throw new Refusal("invalid-package", "the file is larger than 50 MB");
    }
    return this.inspectBytes(await readFile(path));
  }

  async inspectCatalog(id: string): Promise<InstallPreview> {
    const { installed, catalogue, documents, requireAccount } = this.services;
    const entry = catalogue.find(id);
    if (!entry) throw new Refusal("not-in-catalog");
    if (!installed.get(id)) requireAccount();
    const bytes = await downloadPackage(documents.resolveUrl(entry.download));
    if ((await fingerprint(bytes)) !== entry.sha256.toLowerCase()) {
      throw new Refusal("untrusted-package", "the download does not match the catalogue (sha256)");
    }
    return this.inspectBytes(bytes, entry);
  }

  async inspectFolder(folderPath?: string): Promise<InstallPreview | null> {
    const { dialogs, developerMode } = this.services;
    if (!developerMode()) throw new Refusal("developer-mode-off");
    const chosen = folderPath ?? (await dialogs.chooseFolder({ title: "Load unpacked plugin folder" }));
    if (!chosen) return null;
    const folder = resolve(chosen);
    const files = await readFolder(folder);
    if (!files.has(MANIFEST_FILE)) throw new Refusal("invalid-package", `plugin.json not found in ${folder}`);
    return this.addPending(await loadDevPackage(files, PLUGIN_TRUSTED_KEYS), folder);
  }

  /** One at a time, so that two installations of one plug-in don't delete each other's files. */
  install(token: string): Promise<PluginRecord> {
    return this.queue.run(() => this.installNow(token));
  }

  cancel(token: string): void {
    this.pending.delete(token);
  }

  private async inspectBytes(
    bytes: Buffer,
    expected?: { id: string; version: string },
  ): Promise<InstallPreview> {
    const { installed, killSwitch, trust, appVersion, requireAccount } = this.services;
    const pkg = await openPackage(bytes, trust);
    const { manifest } = pkg;
    const { id, version } = manifest;
    if (expected && (id !== expected.id || version !== expected.version)) {
      const wanted = `${expected.id} ${expected.version}`;
      throw new Refusal("invalid-package", `the download is ${id} ${version}, expected ${wanted}`);
    }
    if (!appVersionSatisfied(manifest, appVersion)) throw new Refusal("app-too-old", manifest.minAppVersion);
    const withdrawalReason = killSwitch.getWithdrawalReason(manifest);
    if (withdrawalReason !== null) throw new Refusal("revoked", withdrawalReason);
    if (!installed.get(id)) requireAccount();
    return this.addPending(pkg, null);
  }

  private addPending(pkg: LoadedPackage, folder: string | null): InstallPreview {
    const { manifest, source, signedBy, warnings } = pkg;
    const installed = this.services.installed.get(manifest.id);
    const token = randomBytes(8).toString("hex");
    this.pending.set(token, { pkg, folder, isUpdate: installed !== null });
    const isSame = installed !== null && hasSameSource(installed, pkg, folder);
    const previous = isSame ? installed : null;
    const replaced = isSame ? null : installed;
    return {
      token,
      manifest,
      source,
      signedBy,
      previousVersion: previous?.version ?? null,
      addedPermissions: previous
        ? manifest.permissions.filter((asked) => !previous.granted.includes(asked))
        : [],
      addedDomains: previous
        ? manifest.allowedDomains.filter((domain) => !isAllowedHost(domain, previous.manifest.allowedDomains))
        : [],
      replaces: replaced && { name: replaced.manifest.name, publisher: replaced.manifest.publisher.name },
      warnings,
    };
  }

  private async installNow(token: string): Promise<PluginRecord> {
    const { installed, files, killSwitch, requireAccount, deleteData } = this.services;
    const pending = this.pending.get(token);
    this.pending.delete(token);
    if (!pending) throw new Refusal("install-expired");
    const { pkg, folder, isUpdate } = pending;
    if (!folder && !isUpdate) requireAccount();
    const { manifest, source, signedBy } = pkg;
    const { id, version } = manifest;
    const path = folder ?? (await files.write(id, version, pkg.files));
    const previous = installed.get(id);
    if (previous && !hasSameSource(previous, pkg, folder)) await deleteData(previous);
    const now = nowIso();
    const plugin: PluginRecord = {
      id,
      version,
      manifest,
      granted: manifest.permissions,
      enabled: true,
      source,
      path,
      signedBy,
      installedAt: previous?.installedAt ?? now,
      updatedAt: now,
      killedReason: killSwitch.getWithdrawalReason(manifest),
      lastError: null,
    };
    installed.put(plugin);
    // Leftover files only waste space, so a failure to remove them is just logged.
    await files.removeUnusedVersions(id, path).catch((error) => console.error("[plugins]", error));
    return plugin;
  }
}

/**
 * Whether a package comes from where the installed plug-in with its id came from. Anybody can write that id into a
 * folder, so a plug-in from elsewhere must not get at the data and sign-ins of the installed one.
 */
function hasSameSource(installed: PluginRecord, pkg: LoadedPackage, folder: string | null): boolean {
  if (installed.source !== pkg.source) return false;
  return folder === null ? installed.signedBy === pkg.signedBy : installed.path === folder;
}
