import { Check, Search } from "lucide-react";
import { type ComponentProps, useState } from "react";
import { compareSemver } from "../../../common/plugins/versions";
import { type CatalogueEntry, PLUGIN_CATEGORIES, type PluginCategory } from "../../../common/records/plugins";
import { useLocale, useT } from "../../i18n/useT";
import { Banner } from "../../ui/Banner";
import { Chip } from "../../ui/Chip";
import { classes } from "../../ui/classes";
import { Spinner } from "../../ui/Spinner";
import { TextField } from "../../ui/TextField";
import { usePluginStore } from "../pluginStore";
import { descriptionOfPlugin, nameOfPlugin } from "../pluginTexts";
import { findEntries, pictureUrl } from "./catalogue";
import { PluginIcon } from "./PluginIcon";

/** The plug-ins available from the registry. `onOpen` shows the details of one. */
export function BrowseView({ onOpen }: { onOpen: (id: string) => void }) {
  const t = useT();
  const { catalog, catalogLoading } = usePluginStore();
  const [search, setSearch] = useState("");
  const [category, setCategory] = useState<PluginCategory | "all">("all");
  const entries = catalog?.doc?.plugins ?? [];
  const usedCategories = PLUGIN_CATEGORIES.filter((id) => entries.some((entry) => entry.category === id));
  const shown = findEntries(entries, search, category);
  return (
    <div className="flex flex-col gap-3">
      <TextField
        type="search"
        icon={Search}
        placeholder={t("plugins.search")}
        value={search}
        onChange={(event) => setSearch(event.target.value)}
      />
      {usedCategories.length > 1 && (
        <div className="flex flex-wrap gap-1.5">
          {(["all", ...usedCategories] as const).map((id) => (
            <Filter key={id} active={id === category} onClick={() => setCategory(id)}>
              {t(`plugins.cat.${id}`)}
            </Filter>
          ))}
        </div>
      )}
      {!catalog?.doc && catalog?.error && !catalogLoading && (
        <Banner tone="caution">{t("plugins.catalogUnavailable")}</Banner>
      )}
      {!catalog?.doc && catalogLoading && (
        <p role="status" className="flex items-center gap-2 py-6 text-sm text-muted">
          <Spinner />
          {t("plugins.loadingCatalog")}
        </p>
      )}
      {catalog?.doc && shown.length === 0 && (
        <p className="py-6 text-center text-sm text-muted">{t("plugins.noResults")}</p>
      )}
      <div className="grid gap-2 lg:grid-cols-2">
        {shown.map((entry) => (
          <Card key={entry.id} entry={entry} onOpen={() => onOpen(entry.id)} />
        ))}
      </div>
    </div>
  );
}

function Filter({ active, ...button }: { active: boolean } & ComponentProps<"button">) {
  return (
    <button
      type="button"
      aria-pressed={active}
      className={classes(
        "h-7 rounded-full border px-3 text-xs transition-colors",
        active ? "border-transparent bg-fill text-on-fill" : "border-line-strong text-muted hover:bg-hover",
      )}
      {...button}
    />
  );
}

function Card({ entry, onOpen }: { entry: CatalogueEntry; onOpen: () => void }) {
  const t = useT();
  const locale = useLocale();
  const { catalog, plugins } = usePluginStore();
  const installed = plugins.find(({ id }) => id === entry.id);
  const hasUpdate = installed && compareSemver(entry.version, installed.version) > 0;
  return (
    <button
      type="button"
      // Marks the button that gets the focus back when the details close.
      data-details={entry.id}
      onClick={onOpen}
      className="flex min-w-0 items-start gap-3 rounded-lg border p-3 text-left transition-colors hover:bg-hover"
    >
      <PluginIcon src={pictureUrl(catalog, entry.icon)} />
      <span className="min-w-0 flex-1">
        <span className="flex items-center gap-2">
          <span className="truncate text-sm font-medium">{nameOfPlugin(entry, locale)}</span>
          {installed && (
            <Chip tone={hasUpdate ? "bg-accent-soft text-accent" : "bg-success-soft text-success"}>
              <Check aria-hidden className="mb-px inline size-3" strokeWidth={3} />{" "}
              {t(hasUpdate ? "plugins.updateAvailable" : "plugins.installedBadge")}
            </Chip>
          )}
        </span>
        <span className="block truncate text-xs text-muted">
          {[
            entry.publisher && t("plugins.by", { publisher: entry.publisher }),
            entry.category && t(`plugins.cat.${entry.category}`),
          ]
            .filter(Boolean)
            .join(" · ")}
        </span>
        <span className="mt-1 line-clamp-2 text-xs">{descriptionOfPlugin(entry, locale)}</span>
      </span>
    </button>
  );
}
