import { Play, ShieldCheck, Trash2, TriangleAlert } from "lucide-react";
import { pluginFileUrl } from "../../../common/plugins/pluginUrls";
import { isActivePlugin, type PluginRecord } from "../../../common/records/plugins";
import { useLocale, useT } from "../../i18n/useT";
import { Button } from "../../ui/Button";
import { Chip } from "../../ui/Chip";
import { classes } from "../../ui/classes";
import { IconButton } from "../../ui/IconButton";
import { Spinner } from "../../ui/Spinner";
import { NetworkAccess } from "../NetworkAccess";
import { frameKey, usePluginStore } from "../pluginStore";
import { descriptionOfPlugin, nameOfPlugin } from "../pluginTexts";
import { PluginFrame } from "../surfaces/PluginFrame";
import { newerVersionOf } from "./catalogue";
import { confirmAndUninstall } from "./confirmAndUninstall";
import { EnabledSwitch } from "./EnabledSwitch";
import { PermissionGrants } from "./PermissionGrants";
import { PluginIcon } from "./PluginIcon";

/** An installed plug-in, with all its controls. */
export function PluginCard({ plugin, onOpen }: { plugin: PluginRecord; onOpen: () => void }) {
  const locale = useLocale();
  const { source, manifest } = plugin;
  const isActive = isActivePlugin(plugin);
  return (
    <article
      aria-label={nameOfPlugin(manifest, locale)}
      className={classes(
        "flex flex-col gap-3 rounded-lg border p-4 text-sm",
        source === "dev" && "border-caution",
        !isActive && "bg-sunken",
      )}
    >
      <div className="flex flex-wrap items-start gap-3">
        <Summary plugin={plugin} onOpen={onOpen} />
        <CardControls plugin={plugin} />
      </div>
      <Problems plugin={plugin} />
      {manifest.permissions.length > 0 && <PermissionGrants plugin={plugin} />}
      {isActive && source === "dev" && <ScheduleButtons plugin={plugin} />}
      {isActive && <OwnSettings plugin={plugin} />}
    </article>
  );
}

function Summary({ plugin, onOpen }: { plugin: PluginRecord; onOpen: () => void }) {
  const t = useT();
  const locale = useLocale();
  const { id, version, source, manifest } = plugin;
  const name = nameOfPlugin(manifest, locale);
  const icon = isActivePlugin(plugin) ? manifest.icons["32"] : undefined;
  return (
    <>
      <button
        type="button"
        aria-label={`${t("plugins.details")}: ${name}`}
        data-tip={t("plugins.details")}
        onClick={onOpen}
      >
        {/* An inactive plug-in gets the generic icon, since its own may have hung the page. */}
        <PluginIcon src={icon ? pluginFileUrl(id, icon) : undefined} />
      </button>
      <div className={classes("min-w-52 flex-1 text-xs text-muted", !isActivePlugin(plugin) && "opacity-70")}>
        <p>
          <button
            type="button"
            // Marks the button that gets the focus back when the details close.
            data-details={id}
            onClick={onOpen}
            className="mr-2 text-left text-sm font-semibold text-ink hover:underline"
          >
            {name}
          </button>
          {t("plugins.version", { version })} · {t("plugins.by", { publisher: manifest.publisher.name })}
        </p>
        <p className="flex flex-wrap items-center gap-x-2 py-1">
          <Chip tone={source === "dev" ? "bg-caution-soft text-caution" : undefined}>
            {t(`plugins.source.${source}`)}
          </Chip>
          {/* Kestro Vandu, the program's maker, signs the plug-ins in its store. */}
          {source === "store" ? (
            <span>
              <ShieldCheck aria-hidden className="mb-0.5 inline size-3.5 text-success" />{" "}
              {t("plugins.signedByKestro")}
            </span>
          ) : (
            t("plugins.unsigned")
          )}
        </p>
        <p className="pb-1 text-sm text-pretty break-words text-ink">
          {descriptionOfPlugin(manifest, locale)}
        </p>
        <NetworkAccess domains={manifest.allowedDomains} />
      </div>
    </>
  );
}

function CardControls({ plugin }: { plugin: PluginRecord }) {
  const t = useT();
  const locale = useLocale();
  const { catalog, downloading, installFromCatalog } = usePluginStore();
  const { id, manifest } = plugin;
  const newerVersion = newerVersionOf(catalog, plugin);
  const isUpdating = downloading === id;
  return (
    <div className="flex items-center gap-2">
      {newerVersion && (
        <Button
          size="sm"
          variant="primary"
          aria-disabled={isUpdating}
          onClick={() => void installFromCatalog(id)}
        >
          {isUpdating && <Spinner className="size-3.5 text-current" />}
          {t("plugins.updateTo", { version: newerVersion })}
        </Button>
      )}
      <EnabledSwitch plugin={plugin} />
      <IconButton
        icon={Trash2}
        label={t("plugins.uninstall")}
        aria-label={`${t("plugins.uninstall")}: ${nameOfPlugin(manifest, locale)}`}
        onClick={() => void confirmAndUninstall(id, manifest.name)}
      />
    </div>
  );
}

/** The plug-in's errors and warnings. `killedReason` is null unless the registry has withdrawn this version. */
function Problems({ plugin: { enabled, killedReason, lastError } }: { plugin: PluginRecord }) {
  const t = useT();
  if (killedReason === null && !lastError) return null;
  return (
    <div className="flex flex-col gap-1 text-xs break-words text-danger">
      {killedReason !== null && (
        <p>
          <TriangleAlert aria-hidden className="mb-0.5 inline size-3.5" />{" "}
          {t("plugins.killed", { reason: killedReason })}
        </p>
      )}
      {!enabled && killedReason === null && lastError && <p>{t("plugins.autoDisabledHint")}</p>}
      {lastError && <p>{t("plugins.lastError", { error: lastError })}</p>}
    </div>
  );
}

function ScheduleButtons({ plugin: { id, manifest } }: { plugin: PluginRecord }) {
  const t = useT();
  const { schedules = [] } = manifest.extensionPoints;
  if (schedules.length === 0) return null;
  return (
    <div className="flex flex-wrap gap-2">
      {schedules.map((schedule) => (
        <Button
          key={schedule.id}
          size="sm"
          icon={Play}
          // The outcome is shown on the card.
          onClick={() => void mail.plugins.runSchedule(id, schedule.id).catch(() => {})}
        >
          {t("plugins.runNow", { title: schedule.title })}
        </Button>
      ))}
    </div>
  );
}

function OwnSettings({ plugin }: { plugin: PluginRecord }) {
  const t = useT();
  const { settingsPageFor, toggleSettingsPage, updateCountById } = usePluginStore();
  const { id, manifest } = plugin;
  const entry = manifest.extensionPoints.settingsPage?.entry ?? manifest.settingsPage;
  const isOpen = settingsPageFor === id;
  if (!entry) return null;
  return (
    <div>
      <Button variant="quiet" size="sm" aria-expanded={isOpen} onClick={() => toggleSettingsPage(id)}>
        {t(isOpen ? "plugins.hideSettingsPage" : "plugins.settingsPage")}
      </Button>
      {isOpen && (
        <div className="mt-2 h-80 overflow-hidden rounded-md border">
          <PluginFrame
            key={frameKey(plugin, updateCountById)}
            pluginId={id}
            entry={entry}
            surface="settings"
            title={`${manifest.name} settings`}
            className="size-full"
          />
        </div>
      )}
    </div>
  );
}
