import { pluginFileUrl } from "../../../common/plugins/pluginUrls";
import type { PluginButton, PluginRecord } from "../../../common/records/plugins";
import { useLocale } from "../../i18n/useT";
import { useActivePlugins } from "../pluginStore";
import { nameOfPlugin } from "../pluginTexts";
import type { ChosenCommand } from "../runPluginCommand";

export interface OfferedButton extends ChosenCommand {
  key: string;
  title: string;
  icon?: string;
}

/** The actions that the active plug-ins offer in one place in the window. */
export function usePluginButtons(
  entriesOf: (extensionPoints: PluginRecord["manifest"]["extensionPoints"]) => PluginButton[] | undefined,
): OfferedButton[] {
  const locale = useLocale();
  return useActivePlugins().flatMap(({ id, manifest }) =>
    (entriesOf(manifest.extensionPoints) ?? []).map(({ title, command, icon }, position) => ({
      key: `${id}:${position}`,
      pluginId: id,
      command,
      pluginName: nameOfPlugin(manifest, locale),
      title,
      icon: icon && pluginFileUrl(id, icon),
    })),
  );
}
