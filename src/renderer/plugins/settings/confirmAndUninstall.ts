import { t } from "../../i18n/t";
import { askConfirm } from "../../ui/ask";
import { usePluginStore } from "../pluginStore";

/** Returns whether the plug-in was uninstalled. */
export async function confirmAndUninstall(id: string, name: string): Promise<boolean> {
  const isConfirmed = await askConfirm(t("plugins.confirmUninstall", { name }), t("plugins.uninstall"));
  return isConfirmed && usePluginStore.getState().uninstall(id);
}
