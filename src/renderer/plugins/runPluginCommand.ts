import { codeAndDetailOf } from "../../common/codedError";
import { errorText } from "../../common/errors";
import type { PluginCommandContext } from "../../common/records/plugins";
import { t } from "../i18n/t";
import { findComposeWindow } from "../store/composing";
import { useStore } from "../store/store";
import { noteClick } from "./frames/uiLimits";

export interface ChosenCommand {
  pluginId: string;
  command: string;
  pluginName: string;
}

/** Runs a plug-in command that the user chose, and reports any failure. If it is for a letter, sending waits for it. */
export async function runPluginCommand(chosen: ChosenCommand, context: PluginCommandContext): Promise<void> {
  const letter = findComposeWindow(context.draftId);
  if (letter) await letter.changeSlowly(() => runCommand(chosen, context));
  else await runCommand(chosen, context).catch(({ message }) => useStore.getState().showToast(message));
}

/** Rejects with a text for the user. */
async function runCommand(
  { pluginId, command, pluginName }: ChosenCommand,
  context: PluginCommandContext,
): Promise<void> {
  try {
    noteClick(pluginId);
    await mail.plugins.runCommand(pluginId, command, context);
  } catch (error) {
    const { code, detail = errorText(error) } = codeAndDetailOf(error) ?? {};
    const stopped = code === "plugin-not-running";
    throw new Error(
      stopped
        ? t("plugins.notRunning", { name: pluginName })
        : t("plugins.commandFailed", { name: pluginName, detail }),
    );
  }
}
