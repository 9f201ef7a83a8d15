import { isActivePlugin, type PluginRecord } from "../../../common/records/plugins";
import { useLocale, useT } from "../../i18n/useT";
import { Button } from "../../ui/Button";
import { Switch } from "../../ui/Switch";
import { usePluginStore } from "../pluginStore";
import { nameOfPlugin } from "../pluginTexts";

/** Shows the core's state, so the switch moves only once the change has been made. */
export function EnabledSwitch({ plugin }: { plugin: PluginRecord }) {
  const t = useT();
  const locale = useLocale();
  const { setEnabled } = usePluginStore.getState();
  const { id, manifest, enabled, killedReason } = plugin;
  const name = nameOfPlugin(manifest, locale);
  const isWithdrawn = killedReason !== null;
  const isActive = isActivePlugin(plugin);
  const state = t(isActive ? "plugins.enabled" : "plugins.disabled");
  return (
    <>
      {/* Until the user also switches it off, no letter is sent without this plug-in's signature. */}
      {isWithdrawn && enabled && manifest.extensionPoints.onSendMime && (
        <Button size="sm" onClick={() => void setEnabled(id, false)}>
          {t("plugins.turnOff", { name })}
        </Button>
      )}
      {/* biome-ignore lint/a11y/noLabelWithoutControl: the switch is a control */}
      <label className="flex items-center gap-2 text-xs">
        <Switch
          checked={isActive}
          label={`${state}: ${name}`}
          disabled={isWithdrawn}
          onChange={(on) => void setEnabled(id, on)}
        />
        {state}
      </label>
    </>
  );
}
