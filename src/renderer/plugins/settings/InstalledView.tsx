import { Puzzle } from "lucide-react";
import { useT } from "../../i18n/useT";
import { usePluginStore } from "../pluginStore";
import { PluginCard } from "./PluginCard";

/** The installed plug-ins. `onOpen` shows the details of one. */
export function InstalledView({ onOpen }: { onOpen: (id: string) => void }) {
  const t = useT();
  const plugins = usePluginStore((state) => state.plugins);
  if (plugins.length === 0) {
    return (
      <p className="flex flex-col items-center gap-2 rounded-lg border border-dashed py-10 text-sm text-muted">
        <Puzzle aria-hidden className="size-8 text-faint" strokeWidth={1.25} />
        {t("plugins.none")}
      </p>
    );
  }
  return (
    <div className="flex flex-col gap-3">
      {plugins.map((plugin) => (
        <PluginCard key={plugin.id} plugin={plugin} onOpen={() => onOpen(plugin.id)} />
      ))}
    </div>
  );
}
