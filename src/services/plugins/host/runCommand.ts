import { Refusal } from "../../../common/codedError";
import { RPC_ERRORS } from "../../../common/plugins/messages";
import { isActivePlugin, type PluginCommandContext } from "../../../common/records/plugins";
import type { PluginFailures } from "./failures";
import type { Hooks } from "./hooks";
import type { InstalledPlugins } from "./installed";

const COMMAND_TIMEOUT_MS = 30_000;

interface CommandServices {
  installed: InstalledPlugins;
  hooks: Hooks;
  failures: PluginFailures;
}

/** Runs a plug-in's command, and resolves when the plug-in is done with it. */
export async function runCommand(
  { installed, hooks, failures }: CommandServices,
  pluginId: string,
  command: string,
  context: PluginCommandContext,
): Promise<void> {
  const plugin = installed.get(pluginId);
  if (!plugin || !isActivePlugin(plugin)) throw new Refusal("plugin-not-active");
  const isKnown = installed.commands().some(({ pluginId, id }) => pluginId === plugin.id && id === command);
  // The dialog for a letter that is too big to send offers only the command that the manifest names for it.
  const { sizeDialogAction } = plugin.manifest.extensionPoints;
  const isOffered = context.source !== "sizeDialog" || sizeDialogAction?.command === command;
  if (!isKnown || !isOffered) throw new Refusal("unknown-command");
  const { error } = await hooks.ask(pluginId, "command", { command, context }, COMMAND_TIMEOUT_MS);
  if (!error) return;
  if (error.code === RPC_ERRORS.NOT_AVAILABLE) throw new Refusal("plugin-not-running");
  // A plug-in that fails too often is switched off.
  failures.hookFailed(pluginId, "command", error, command);
  throw new Refusal("plugin-error", error.message);
}
