import type { Locale } from "../../../common/i18n/catalogue";
import { isActivePlugin } from "../../../common/records/plugins";
import type { ChosenCommand } from "../../plugins/runPluginCommand";
import { useStore } from "../../store/store";

const OFFERS_MAX = 3;

/** The actions that plug-ins offer for a message that is too big. */
export async function loadSizeDialogActions(locale: Locale): Promise<ChosenCommand[]> {
  if (!useStore.getState().features.plugins) return [];
  const plugins = await mail.plugins.list().catch(() => []);
  return plugins
    .filter((plugin) => isActivePlugin(plugin) && plugin.granted.includes("compose.modify"))
    .flatMap(({ id, manifest }) => {
      const { name, localized, extensionPoints } = manifest;
      const command = extensionPoints.sizeDialogAction?.command;
      const pluginName = (locale === "th" && localized?.th?.name) || name;
      return command ? { pluginId: id, command, pluginName } : [];
    })
    .slice(0, OFFERS_MAX);
}
