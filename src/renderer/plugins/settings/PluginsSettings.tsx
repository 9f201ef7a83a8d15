import { RefreshCw } from "lucide-react";
import { type ReactNode, useEffect, useLayoutEffect, useRef, useState } from "react";
import { useT } from "../../i18n/useT";
import { showFailure } from "../../toasts/showFailure";
import { Button } from "../../ui/Button";
import { Chip } from "../../ui/Chip";
import { classes } from "../../ui/classes";
import { onTabListKey } from "../../ui/onTabListKey";
import { AccountRow } from "../account/AccountRow";
import { InstallError } from "../install/InstallError";
import { usePluginStore } from "../pluginStore";
import { BrowseView } from "./BrowseView";
import { newerVersionOf } from "./catalogue";
import { InstalledView } from "./InstalledView";
import { PlatformFooter } from "./PlatformFooter";
import { PluginDetails } from "./PluginDetails";

/** The available and the installed plug-ins. */
export function PluginsSettings() {
  const t = useT();
  const [tab, setTab] = useState<"browse" | "installed">("browse");
  const [detailsOf, setDetailsOf] = useState<string | null>(null);
  const { plugins, catalog, catalogLoading, loadCatalog } = usePluginStore();
  useEffect(refreshPluginData, []);

  const page = useRef<HTMLDivElement>(null);
  const lastOpened = useRef<string>(null);
  useLayoutEffect(() => {
    // Return the focus to the card that opened the details.
    if (detailsOf === null && lastOpened.current) focusOpener(page.current!, lastOpened.current);
    lastOpened.current = detailsOf;
  }, [detailsOf]);

  if (detailsOf !== null) return <PluginDetails id={detailsOf} onBack={() => setDetailsOf(null)} />;
  const updateCount = plugins.filter((plugin) => newerVersionOf(catalog, plugin) !== null).length;
  return (
    <div ref={page} data-setting="plugins" className="flex flex-col gap-4">
      <p className="text-sm text-pretty text-muted">{t("plugins.intro")}</p>
      <AccountRow />
      <div className="flex items-center border-b">
        <div
          role="tablist"
          aria-label={t("plugins.title")}
          tabIndex={-1}
          onKeyDown={onTabListKey}
          className="flex flex-1"
        >
          <TabButton active={tab === "browse"} onClick={() => setTab("browse")}>
            {t("plugins.tab.browse")}
          </TabButton>
          <TabButton active={tab === "installed"} onClick={() => setTab("installed")}>
            {t("plugins.tab.installed", { count: plugins.length })}
            {updateCount > 0 && <Chip tone="bg-accent text-on-accent">{updateCount}</Chip>}
          </TabButton>
        </div>
        <Button
          variant="quiet"
          size="sm"
          disabled={catalogLoading}
          onClick={() => void loadCatalog().catch(showFailure)}
        >
          <RefreshCw aria-hidden className={classes("size-3.5", catalogLoading && "animate-spin")} />
          {t("plugins.refresh")}
        </Button>
      </div>
      <InstallError />
      {tab === "browse" ? <BrowseView onOpen={setDetailsOf} /> : <InstalledView onOpen={setDetailsOf} />}
      {/* Installing from a file, the developer mode, and the check for withdrawn plug-ins. */}
      <PlatformFooter />
    </div>
  );
}

/** Focuses the plug-in's card, or the tab if the card is gone. */
function focusOpener(page: HTMLElement, id: string): void {
  const opener = page.querySelector<HTMLElement>(`[data-details="${CSS.escape(id)}"]`);
  (opener ?? page.querySelector<HTMLElement>("[role=tab][aria-selected=true]"))?.focus();
}

/** Refreshes the data. If the connection is down, the existing data is kept. */
function refreshPluginData(): void {
  const { loaded, load, loadCatalog, loadAccount } = usePluginStore.getState();
  if (!loaded) void load().catch(() => {});
  void loadCatalog().catch(() => {});
  void loadAccount()
    .then(() => mail.plugins.accountSync())
    .then((account) => usePluginStore.setState({ account }))
    .catch(() => {});
}

function TabButton({
  active,
  onClick,
  children,
}: {
  active: boolean;
  onClick: () => void;
  children: ReactNode;
}) {
  return (
    <button
      type="button"
      role="tab"
      aria-selected={active}
      tabIndex={active ? 0 : -1}
      onClick={onClick}
      className={classes(
        "-mb-px flex h-9 items-center gap-2 border-b-2 px-3 text-sm transition-colors",
        active ? "border-accent font-medium" : "border-transparent text-muted hover:text-ink",
      )}
    >
      {children}
    </button>
  );
}
