import { codeAndDetailOf } from "../../common/codedError";
import { errorText } from "../../common/errors";
import type { PluginCommandContext } from "../../common/records/plugins";
import { t } from "../i18n/t";
import { useStore } from "../store/store";
import { noteClick } from "./frames/uiLimits";

/** Runs a plug-in command that the user chose, and reports any failure. */
export async function runPluginCommand(
  { pluginId, command, pluginName }: { pluginId: string; command: string; pluginName: string },
  context: PluginCommandContext,
): Promise<void> {
  try {
    noteClick(pluginId);
    await mail.plugins.runCommand(pluginId, command, context);
  } catch (error) {
    const { code, detail = errorText(error) } = codeAndDetailOf(error) ?? {};
    const stopped = code === "plugin-not-running";
    const text = stopped
      ? t("plugins.notRunning", { name: pluginName })
      : t("plugins.commandFailed", { name: pluginName, detail });
    useStore.getState().showToast(text);
  }
}
