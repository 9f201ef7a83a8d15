import { PanelRightClose, PanelRightOpen } from "lucide-react";
import { pluginFileUrl } from "../../../common/plugins/pluginUrls";
import { useLocale, useT } from "../../i18n/useT";
import { useStore } from "../../store/store";
import { classes } from "../../ui/classes";
import { IconButton } from "../../ui/IconButton";
import { onTabListKey } from "../../ui/onTabListKey";
import { restoreLostFocus } from "../../ui/restoreLostFocus";
import { frameKey, pluginsWithSidebar, usePluginStore } from "../pluginStore";
import { nameOfPlugin } from "../pluginTexts";
import { PluginFrame } from "./PluginFrame";
import { PluginGlyph } from "./PluginGlyph";

/** The panel beside the open message, with a tab for each plug-in that has one; or a strip to open it. */
export function PluginSidebarPanel() {
  const t = useT();
  const locale = useLocale();
  const isReading = useStore((state) => state.activeId !== null);
  const { plugins, updateCountById, sidebarOpen, sidebarPluginId, openSidebar, setSidebarOpen } =
    usePluginStore();
  const sidebarPlugins = pluginsWithSidebar(plugins);
  const current = sidebarPlugins.find(({ id }) => id === sidebarPluginId) ?? sidebarPlugins[0];
  if (!isReading || !current) return null;
  const titleOf = ({ manifest }: typeof current) => manifest.extensionPoints.sidebar!.title;

  if (!sidebarOpen) {
    return (
      <aside ref={restoreLostFocus} className="flex w-11 shrink-0 flex-col items-center gap-1 border-l py-2">
        <IconButton icon={PanelRightOpen} label={t("plugins.sidebarShow")} onClick={() => openSidebar()} />
        {sidebarPlugins.map((plugin) => (
          <button
            key={plugin.id}
            type="button"
            aria-label={titleOf(plugin)}
            data-tip={titleOf(plugin)}
            onClick={() => openSidebar(plugin.id)}
            className="inline-grid size-8 place-items-center rounded-md text-muted hover:bg-hover hover:text-ink"
          >
            <PluginGlyph src={iconOf(plugin)} />
          </button>
        ))}
      </aside>
    );
  }
  return (
    <aside ref={restoreLostFocus} className="flex w-56 shrink-0 flex-col border-l lg:w-64">
      <header className="flex h-12 shrink-0 items-center gap-1 border-b px-2">
        <div
          role="tablist"
          aria-label={t("plugins.title")}
          tabIndex={-1}
          onKeyDown={onTabListKey}
          className="flex min-w-0 flex-1 gap-0.5 overflow-x-auto [scrollbar-width:none]"
        >
          {sidebarPlugins.map((plugin) => (
            <button
              key={plugin.id}
              type="button"
              role="tab"
              aria-selected={plugin === current}
              tabIndex={plugin === current ? 0 : -1}
              data-tip={nameOfPlugin(plugin.manifest, locale)}
              onClick={() => openSidebar(plugin.id)}
              className={classes(
                "h-7 max-w-40 shrink-0 truncate rounded-md px-2.5 text-sm -outline-offset-2 transition-colors",
                plugin === current ? "bg-selected font-medium" : "text-muted hover:bg-hover",
              )}
            >
              {titleOf(plugin)}
            </button>
          ))}
        </div>
        <IconButton
          icon={PanelRightClose}
          label={t("plugins.sidebarHide")}
          onClick={() => setSidebarOpen(false)}
        />
      </header>
      <PluginFrame
        key={frameKey(current, updateCountById)}
        pluginId={current.id}
        entry={current.manifest.extensionPoints.sidebar!.entry}
        surface="sidebar"
        title={titleOf(current)}
        className="min-h-0 w-full flex-1"
      />
    </aside>
  );
}

function iconOf({ id, manifest }: ReturnType<typeof pluginsWithSidebar>[number]): string | undefined {
  const icon = manifest.icons["32"];
  return icon && pluginFileUrl(id, icon);
}
