import "./settings.css";
import { Suspense, useEffect, useLayoutEffect, useRef, useState } from "react";
import { useT } from "../i18n/useT";
import { useStore } from "../store/store";
import { ErrorBoundary } from "../ui/ErrorBoundary";
import { restoreLostFocus } from "../ui/restoreLostFocus";
import { Select } from "../ui/Select";
import { SectionList } from "./SectionList";
import { SettingsSearch } from "./search/SettingsSearch";
import { SETTING_ENTRIES } from "./search/searchSettings";
import { SECTIONS, type Section } from "./sections";
import { showSetting } from "./showSetting";

/** Narrower than this, the list of sections folds into a menu above the page. */
const COMPACT_BELOW = 760;

export function Settings() {
  const t = useT();
  const wanted = useStore((state) => state.settingsSection);
  const settingId = useStore((state) => state.settingsFocus);
  const features = useStore((state) => state.features);
  const { openSettings } = useStore.getState();
  const isOn = ({ feature }: Pick<Section, "feature">) => !feature || features[feature];
  const sections = SECTIONS.filter(isOn);
  const section = sections.find(({ id }) => id === wanted) ?? sections[0]!;
  const { icon: Icon, Page } = section;

  const screen = useRef<HTMLDivElement>(null);
  const area = useRef<HTMLDivElement>(null);
  const compact = useIsNarrow(screen);
  /** A counter, so that finding the same setting again highlights it again. */
  const [openedHits, setOpenedHits] = useState(0);

  // biome-ignore lint/correctness/useExhaustiveDependencies: each page begins at its top or at the wanted setting
  useEffect(() => {
    if (settingId) return showSetting(area.current!, settingId);
    area.current!.scrollTo(0, 0);
  }, [section, settingId, openedHits]);

  // Many fields save on blur, so blur the focused one when the program quits.
  useEffect(() => {
    const leave = () => (document.activeElement as HTMLElement | null)?.blur();
    window.addEventListener("beforeunload", leave);
    return () => window.removeEventListener("beforeunload", leave);
  }, []);

  const search = (
    <SettingsSearch
      entries={SETTING_ENTRIES.filter(
        (entry) => isOn(entry) && sections.some(({ id }) => id === entry.section),
      )}
      onOpen={(entry) => {
        openSettings(entry.section, entry.id);
        setOpenedHits(openedHits + 1);
      }}
      beforeInput={
        compact && (
          <>
            <Icon aria-hidden className="size-4 shrink-0 text-muted" />
            <Select
              label={t("settings.navLabel")}
              className="h-9 w-2/5 min-w-52"
              value={section.id}
              options={sections.map(({ id }) => ({ value: id, label: t(`settings.nav.${id}`) }))}
              onChange={(id) => openSettings(id)}
            />
          </>
        )
      }
    >
      {!compact && (
        <SectionList sections={sections} shown={section} onChoose={({ id }) => openSettings(id)} />
      )}
    </SettingsSearch>
  );

  return (
    <div ref={screen} data-compact={compact ? "1" : "0"} className="flex min-w-0 flex-1">
      {!compact && (
        <div className="flex w-56 shrink-0 flex-col gap-3 overflow-y-auto border-r p-3">
          <h1 className="px-2.5 pt-1 text-lg font-semibold">{t("settings.title")}</h1>
          {search}
        </div>
      )}
      <div className="flex min-w-0 flex-1 flex-col">
        {compact && (
          <header className="max-h-full shrink-0 overflow-y-auto border-b px-6 py-3">{search}</header>
        )}
        <div ref={area} className="min-h-0 flex-1 overflow-y-auto [scrollbar-gutter:stable_both-edges]">
          <div ref={restoreLostFocus} className="mx-auto max-w-2xl px-6 py-6">
            <h2 className="flex items-center gap-2.5 pb-5 text-xl font-semibold">
              <Icon aria-hidden className="size-5 text-muted" />
              {t(`settings.nav.${section.id}`)}
            </h2>
            <ErrorBoundary resetKey={section.id} className="px-0">
              <Suspense>
                <Page />
              </Suspense>
            </ErrorBoundary>
          </div>
        </div>
      </div>
    </div>
  );
}

function useIsNarrow(element: React.RefObject<HTMLElement | null>): boolean {
  const [isNarrow, setIsNarrow] = useState(false);
  useLayoutEffect(() => {
    const measure = () => setIsNarrow(element.current!.clientWidth < COMPACT_BELOW);
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(element.current!);
    return () => observer.disconnect();
  }, [element]);
  return isNarrow;
}
