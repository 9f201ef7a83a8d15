import { errorText } from "../../../common/errors";
import type { Locale } from "../../../common/i18n/catalogue";
import type { PluginRecord } from "../../../common/records/plugins";
import { t } from "../../i18n/t";
import { useStore } from "../../store/store";
import type { SizeDialogAction } from "./askSizeChoice";

const MOST_OFFERS = 3;

interface Manifest {
  name: string;
  localized?: { th?: { name?: string } };
  extensionPoints?: { sizeDialogAction?: { command: string } };
}
type Plugin = Pick<PluginRecord, "id" | "enabled" | "killedReason" | "granted" | "manifest">;

/** What plug-ins offer to do with a message that is too big. */
function sizeDialogActions(plugins: readonly Plugin[], locale: Locale): SizeDialogAction[] {
  return plugins
    .filter(
      ({ enabled, killedReason, granted }) => enabled && !killedReason && granted.includes("compose.modify"),
    )
    .flatMap(({ id, manifest }) => {
      const { name, localized, extensionPoints } = manifest as unknown as Manifest;
      const command = extensionPoints?.sizeDialogAction?.command;
      const shownName = (locale === "th" && localized?.th?.name) || name;
      return command ? { pluginId: id, command, name: shownName } : [];
    })
    .slice(0, MOST_OFFERS);
}

export async function pluginOffers(locale: Locale): Promise<SizeDialogAction[]> {
  if (!useStore.getState().features.plugins) return [];
  const plugins = await mail.plugins.list().catch(() => []);
  return sizeDialogActions(plugins as Plugin[], locale);
}

export async function runPluginOffer({ pluginId, command, name }: SizeDialogAction, draftId: string) {
  try {
    await mail.plugins.runCommand(pluginId, command, { source: "sizeDialog", draftId });
  } catch (error) {
    const detail = errorText(error).replace(/^plugin-error:\s*/, "");
    const stopped = detail === "plugin-not-running";
    const text = stopped ? t("plugins.notRunning", { name }) : t("plugins.commandFailed", { name, detail });
    useStore.getState().showToast(text);
  }
}
