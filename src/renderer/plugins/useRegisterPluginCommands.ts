import { useEffect } from "react";
import { type AddedAction, registerActions } from "../actions/action";
import { useLocale } from "../i18n/useT";
import { useCommandPalette } from "../palette/CommandPalette";
import { useStore } from "../store/store";
import { showResponse } from "../ui/showResponse";
import { usePluginStore } from "./pluginStore";
import { nameOfPlugin } from "./pluginTexts";
import { runPluginCommand } from "./runPluginCommand";

const MANAGE_PLUGINS: AddedAction = {
  id: "plugins:manage",
  label: "palette.plugins",
  places: ["palette"],
  run: () => useStore.getState().openSettings("plugins"),
};

/**
 * Adds the plug-ins' commands to the palette. They can change at any time, so each opening fetches them
 * again.
 */
export function useRegisterPluginCommands(): void {
  const locale = useLocale();
  const plugins = usePluginStore((state) => state.plugins);
  const paletteOpen = useCommandPalette((state) => state.open);
  // biome-ignore lint/correctness/useExhaustiveDependencies: opening the palette triggers a refetch
  useEffect(() => {
    return showResponse(mail.plugins.commands(), (commands) => {
      const offered = commands.map(({ pluginId, id, title, shortcut }): AddedAction => {
        const plugin = plugins.find((one) => one.id === pluginId);
        const pluginName = plugin ? nameOfPlugin(plugin.manifest, locale) : pluginId;
        return {
          id: `plugins:${pluginId}:${id}`,
          label: () => title,
          owner: pluginName,
          hint: shortcut,
          places: ["palette"],
          run: () => runPluginCommand({ pluginId, command: id, pluginName }, currentCommandContext()),
        };
      });
      registerActions("plugins", [...offered, MANAGE_PLUGINS]);
    });
  }, [plugins, locale, paletteOpen]);
}

function currentCommandContext() {
  const { activeId, composers } = useStore.getState();
  const draftId = composers.at(-1)?.id;
  return { source: "palette", ...(activeId && { messageId: activeId }), ...(draftId && { draftId }) };
}
