import { compareSemver } from "../../../common/plugins/versions";
import type {
  CatalogueEntry,
  CatalogueState,
  PluginCategory,
  PluginRecord,
} from "../../../common/records/plugins";

export const entryOf = (catalog: CatalogueState | null, id: string): CatalogueEntry | undefined =>
  catalog?.doc?.plugins.find((entry) => entry.id === id);

/** The newer version of an installed plug-in that came from the registry. */
export function newerVersionOf(catalog: CatalogueState | null, plugin: PluginRecord): string | null {
  const entry = plugin.source === "store" ? entryOf(catalog, plugin.id) : undefined;
  return entry && compareSemver(entry.version, plugin.version) > 0 ? entry.version : null;
}

/** The URL of a picture that the catalogue refers to. */
export function pictureUrl(catalog: CatalogueState | null, path: string | undefined): string | undefined {
  if (!catalog || !path) return undefined;
  return /^https?:\/\//i.test(path) ? path : `${catalog.registryUrl}/${path.replace(/^\/+/, "")}`;
}

/** The catalogue entries that match the search and the category, sorted by name. */
export function findEntries(
  entries: readonly CatalogueEntry[],
  search: string,
  category: PluginCategory | "all",
): CatalogueEntry[] {
  const wanted = search.trim().toLowerCase();
  return entries
    .filter((entry) => category === "all" || entry.category === category)
    .filter((entry) => textsOf(entry).some((text) => text?.toLowerCase().includes(wanted)))
    .sort((a, b) => a.name.localeCompare(b.name));
}

const textsOf = ({ name, description, localized, publisher, keywords = [] }: CatalogueEntry) => [
  name,
  description,
  localized?.th?.name,
  localized?.th?.description,
  publisher,
  ...keywords,
];
