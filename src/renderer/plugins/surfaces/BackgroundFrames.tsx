import { frameKey, useActivePlugins, usePluginStore } from "../pluginStore";
import { PluginFrame } from "./PluginFrame";

/** The scripts that run as long as their plug-in is on, whatever the window shows. */
export function BackgroundFrames() {
  const updates = usePluginStore((state) => state.updateCountById);
  return (
    <div hidden aria-hidden>
      {useActivePlugins()
        .filter(({ manifest }) => manifest.background)
        .map((plugin) => (
          <PluginFrame
            key={frameKey(plugin, updates)}
            pluginId={plugin.id}
            entry="__bg.html"
            surface="background"
            title={`${plugin.manifest.name} (background)`}
          />
        ))}
    </div>
  );
}
