import { t } from "../../i18n/t";
import { useStore } from "../../store/store";
import { showFailure } from "../../toasts/showFailure";
import { describePluginError } from "../describePluginError";
import type { GetPlugins, SetPlugins } from "../pluginStore";

/** The actions that install, remove, enable and disable plug-ins. */
export interface InstallActions {
  startInstall(kind: "package" | "folder"): Promise<void>;
  installFromCatalog(id: string): Promise<void>;
  confirmInstall(): Promise<void>;
  cancelInstall(): Promise<void>;
  setEnabled(id: string, enabled: boolean): Promise<void>;
  /** Returns whether it worked. A failure is shown. */
  uninstall(id: string): Promise<boolean>;
  /** Shows the cached catalogue, if there is one, until the registry has answered. */
  loadCatalog(): Promise<void>;
}

export function installActions(set: SetPlugins, get: GetPlugins): InstallActions {
  const setInstallError = (error: unknown) => set({ installError: describePluginError(error) });

  return {
    async startInstall(kind) {
      set({ installError: null });
      // `needAccount` returns false if the user must sign in first. The install starts again after that.
      if (kind === "package" && !get().needAccount({ kind: "file" })) return;
      try {
        // Lets the user choose the file or folder first; null if they cancel.
        const inspection = kind === "package" ? mail.plugins.inspectPackage() : mail.plugins.inspectFolder();
        const installPreview = await inspection;
        if (installPreview) set({ installPreview });
      } catch (error) {
        setInstallError(error);
      }
    },

    async installFromCatalog(id) {
      if (get().downloading === id) return;
      const isNew = !get().plugins.some((plugin) => plugin.id === id);
      if (isNew && !get().needAccount({ kind: "install", id })) return;
      set({ installError: null, downloading: id });
      try {
        set({ installPreview: await mail.plugins.inspectCatalog(id) });
      } catch (error) {
        setInstallError(error);
      } finally {
        set({ downloading: null });
      }
    },

    async confirmInstall() {
      const { installPreview, installing } = get();
      if (!installPreview || installing) return;
      set({ installing: true, installError: null });
      try {
        await mail.plugins.install(installPreview.token);
        set({ installPreview: null });
      } catch (error) {
        setInstallError(error);
      } finally {
        set({ installing: false });
      }
    },

    async cancelInstall() {
      const { installPreview } = get();
      set({ installPreview: null, installError: null });
      if (installPreview) await mail.plugins.cancelInstall(installPreview.token);
    },

    async setEnabled(id, enabled) {
      const plugin = get().plugins.find((one) => one.id === id);
      const needsAccount = enabled && plugin?.source === "store" && !plugin.enabled;
      if (needsAccount && !get().needAccount({ kind: "enable", id })) return;
      try {
        await mail.plugins.setEnabled(id, enabled);
      } catch (error) {
        useStore.getState().showToast(describePluginError(error));
      }
    },

    async uninstall(id) {
      const name = get().plugins.find((plugin) => plugin.id === id)?.manifest.name ?? id;
      try {
        await mail.plugins.uninstall(id);
      } catch (error) {
        showFailure(error);
        return false;
      }
      useStore.getState().showToast(t("plugins.uninstalled", { name }));
      if (get().settingsPageFor === id) set({ settingsPageFor: null });
      return true;
    },

    async loadCatalog() {
      if (!get().catalog) set({ catalog: await mail.plugins.catalog() });
      set({ catalogLoading: true });
      try {
        set({ catalog: await mail.plugins.refreshCatalog() });
      } finally {
        set({ catalogLoading: false });
      }
    },
  };
}
