import { pluginFileAddress } from "../../../common/plugins/address";
import type { PluginButton, PluginRecord } from "../../../common/records/plugins";
import { useLocale } from "../../i18n/useT";
import { nameOfPlugin } from "../names";
import { useActivePlugins } from "../pluginStore";

export interface OfferedButton {
  key: string;
  pluginId: string;
  command: string;
  /** The plug-in's name. */
  name: string;
  title: string;
  icon?: string;
}

/** The actions that the active plug-ins offer in one place in the window. */
export function usePluginButtons(
  entriesOf: (points: PluginRecord["manifest"]["extensionPoints"]) => PluginButton[] | undefined,
): OfferedButton[] {
  const locale = useLocale();
  return useActivePlugins().flatMap(({ id, manifest }) =>
    (entriesOf(manifest.extensionPoints) ?? []).map(({ title, command, icon }, position) => ({
      key: `${id}:${position}`,
      pluginId: id,
      command,
      name: nameOfPlugin(manifest, locale),
      title,
      icon: icon && pluginFileAddress(id, icon),
    })),
  );
}
