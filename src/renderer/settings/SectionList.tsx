import { useT } from "../i18n/useT";
import { classes } from "../ui/classes";
import { moveFocus } from "../ui/moveFocus";
import type { Section } from "./sections";

/** The navigation: a single tab stop, in which the arrow keys switch pages. */
export function SectionList({
  sections,
  shown,
  onChoose,
}: {
  sections: readonly Section[];
  shown: Section;
  onChoose: (section: Section) => void;
}) {
  const t = useT();
  return (
    <nav
      aria-label={t("settings.navLabel")}
      className="flex flex-col gap-0.5"
      onKeyDown={(event) => {
        if (!moveFocus(event.currentTarget, "button", event.key)) return;
        event.preventDefault();
        (document.activeElement as HTMLElement).click();
      }}
    >
      {sections.map((section) => {
        const { id, icon: Icon } = section;
        const isShown = section === shown;
        return (
          <button
            key={id}
            type="button"
            aria-current={isShown ? "page" : undefined}
            tabIndex={isShown ? 0 : -1}
            onClick={() => onChoose(section)}
            className={classes(
              "flex min-h-8 items-center gap-2.5 rounded-md px-2.5 py-1 text-left text-sm text-balance transition-colors",
              isShown ? "bg-selected font-medium" : "hover:bg-hover",
            )}
          >
            <Icon
              aria-hidden
              className={classes("size-4 shrink-0", isShown ? "text-accent" : "text-muted")}
            />
            {t(`settings.nav.${id}`)}
          </button>
        );
      })}
    </nav>
  );
}
