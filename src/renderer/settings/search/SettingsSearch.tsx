import { Search } from "lucide-react";
import { type KeyboardEvent, type ReactNode, useRef, useState } from "react";
import { useT } from "../../i18n/useT";
import { TextField } from "../../ui/TextField";
import { type SettingEntry, type SettingHit, searchSettings } from "./searchSettings";

/** The search box and its results. Shows the children instead while the box is empty. */
export function SettingsSearch({
  entries,
  onOpen,
  beforeInput,
  children,
}: {
  entries: readonly SettingEntry[];
  /** Shown on the same row as the box; the results appear below both. */
  beforeInput?: ReactNode;
  onOpen: (entry: SettingEntry) => void;
  children?: ReactNode;
}) {
  const t = useT();
  const [query, setQuery] = useState("");
  const container = useRef<HTMLDivElement>(null);
  const hits = searchSettings(query, t, entries);
  const open = (hit: SettingHit) => {
    setQuery("");
    onOpen(hit.entry);
  };

  const onArrowKey = (event: KeyboardEvent) => {
    if (event.nativeEvent.isComposing) return;
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    const stops = [...container.current!.querySelectorAll<HTMLElement>("input, [data-hit]")];
    const at = stops.indexOf(event.target as HTMLElement);
    if (!step || at < 0) return;
    event.preventDefault();
    stops[at + step]?.focus();
  };
  const onInputKeyDown = (event: KeyboardEvent) => {
    if (event.nativeEvent.isComposing) return;
    if (event.key === "Enter" && hits[0]) open(hits[0]);
    if (event.key !== "Escape" || !query) return;
    event.stopPropagation();
    setQuery("");
  };

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the arrow keys move from the box through the results
    <div ref={container} onKeyDown={onArrowKey} className="flex min-w-0 flex-col gap-2">
      <div className="flex items-center gap-3">
        {beforeInput}
        <TextField
          type="search"
          icon={Search}
          placeholder={t("settings.searchPlaceholder")}
          value={query}
          onChange={(event) => setQuery(event.target.value)}
          onKeyDown={onInputKeyDown}
        />
      </div>
      {query.trim() ? <Hits hits={hits} onOpen={open} /> : children}
    </div>
  );
}

function Hits({ hits, onOpen }: { hits: SettingHit[]; onOpen: (hit: SettingHit) => void }) {
  const t = useT();
  if (hits.length === 0) {
    return (
      <p role="status" className="px-2.5 py-2 text-sm text-muted">
        {t("settings.searchNone")}
      </p>
    );
  }
  return (
    <ul aria-label={t("settings.searchResults")}>
      {hits.map((hit) => (
        <li key={hit.entry.id}>
          <button
            type="button"
            data-hit=""
            onClick={() => onOpen(hit)}
            className="w-full rounded-md px-2.5 py-1.5 text-left hover:bg-hover focus-visible:bg-hover"
          >
            <span className="block text-sm text-pretty">{hit.label}</span>
            <span className="block text-xs text-muted">{hit.section}</span>
          </button>
        </li>
      ))}
    </ul>
  );
}
