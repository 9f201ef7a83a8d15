import { type ReactNode, useRef } from "react";
import { useLocale, useT } from "../i18n/useT";
import { useMailDrop } from "../sidebar/mailDrop";
import type { InboxTab } from "../store/state";
import { useStore } from "../store/store";
import { allCount, tabKey, tabStrip } from "../store/tabs";
import { classes } from "../ui/classes";
import { onTabListKey } from "../ui/onTabListKey";
import { TAB_ICONS } from "./tabIcons";
import { showsIcon, showsName, type TabFit, useTabFit } from "./useTabFit";

/** The inbox's tabs. `wide` is for a list that is wider than the narrow column beside the reading pane. */
export function CategoryTabs({ wide = false }: { wide?: boolean }) {
  const t = useT();
  const settings = useStore((state) => state.settings);
  const selectedTab = useStore((state) => state.inboxTab);
  const counts = useStore((state) => state.tabCounts);
  const tabs = tabStrip(settings);
  const strip = useRef<HTMLDivElement>(null);
  const countOf = (tab: InboxTab) => (tab === "all" ? allCount(counts) : (counts?.[tab] ?? 0));
  const contents = [selectedTab, useLocale(), ...tabs.map((tab) => `${tab}${countOf(tab)}`)].join();
  const fit = useTabFit(strip, wide ? "full" : "label", contents);
  if (tabs.length < 2) return null;
  return (
    <div
      ref={strip}
      role="tablist"
      aria-label={t("tabs.group")}
      tabIndex={-1}
      onKeyDown={onTabListKey}
      className="flex h-9 shrink-0 overflow-hidden border-b px-1"
    >
      {tabs.map((tab) => (
        <Tab
          key={tab}
          tab={tab}
          isSelected={tab === selectedTab}
          count={countOf(tab)}
          fit={fit}
          wide={wide}
        />
      ))}
    </div>
  );
}

function Tab({
  tab,
  isSelected,
  count,
  fit,
  wide,
}: {
  tab: InboxTab;
  isSelected: boolean;
  count: number;
  /** How much of a tab there is room for, from "full" to "icon". */
  fit: TabFit;
  wide: boolean;
}) {
  const t = useT();
  const { isDragOver: dropping, handlers } = useMailDrop(
    tab === "all" ? null : (ids) => useStore.getState().moveToTab(tab, ids),
  );
  const movedCount = useStore((state) => (state.flashTab?.tab === tab && !isSelected ? state.flashTab.n : 0));
  const { setInboxTab } = useStore.getState();
  const name = t(tabKey(tab));
  const unread = t("tabs.unread", { n: count });
  const Icon = TAB_ICONS[tab];

  const hint = tab === "all" ? t("tabs.allHint") : name;
  return (
    <button
      type="button"
      role="tab"
      aria-selected={isSelected}
      tabIndex={isSelected ? 0 : -1}
      data-tab={tab}
      data-tip={dropping ? t("tabs.dropHint", { tab: name }) : count > 0 ? `${hint} · ${unread}` : hint}
      onClick={() => setInboxTab(tab)}
      {...handlers}
      className={classes(
        "relative flex min-w-0 shrink-0 items-center justify-center rounded-t-md whitespace-nowrap -outline-offset-2 transition-colors",
        fit === "full" || fit === "label" ? (wide ? "gap-1.5 px-3" : "gap-1.5 px-2") : "gap-1 px-1",
        // Smaller names are still better than none.
        fit === "tight" ? "text-xs" : "text-sm",
        !wide && "grow",
        isSelected
          ? "font-medium text-ink after:absolute after:inset-x-1.5 after:bottom-0 after:h-0.5 after:rounded-full after:bg-accent"
          : "text-muted hover:text-ink",
        dropping && "ring-2 ring-accent ring-inset",
        movedCount > 0 && "animate-pulse bg-accent/15 text-accent",
      )}
    >
      {showsIcon(fit, isSelected) && <Icon aria-hidden className="size-4 shrink-0" />}
      <span className={showsName(fit, isSelected) ? "" : "sr-only"}>{name}</span>
      {movedCount > 0 && (
        <Count label={t("tabs.movedMany", { n: movedCount, tab: name })} strong>
          +{movedCount}
        </Count>
      )}
      {count > 0 && (
        <Count label={unread} strong={isSelected} tight={fit === "tight"}>
          {count > 999 ? "999+" : count}
        </Count>
      )}
    </button>
  );
}

interface CountProps {
  label: string;
  strong: boolean;
  tight?: boolean;
  children: ReactNode;
}

function Count({ label, strong, tight, children }: CountProps) {
  return (
    <span
      role="img"
      aria-label={label}
      className={classes(
        "rounded-full text-2xs leading-4 font-medium tabular-nums",
        tight ? "px-1" : "px-1.5",
        strong ? "bg-accent text-on-accent" : "bg-sunken text-muted",
      )}
    >
      {children}
    </span>
  );
}
