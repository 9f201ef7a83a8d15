import { Check } from "lucide-react";
import type { InboxCategory } from "../../common/records/categories";
import { useT } from "../i18n/useT";
import { tabKey } from "../store/tabs";
import { classes } from "../ui/classes";

interface TabChoiceProps {
  label: string;
  tabs: readonly InboxCategory[];
  isChosen: (tab: InboxCategory) => boolean;
  /** A tab that is always chosen and can't be unticked. */
  fixed?: InboxCategory;
  disabled?: boolean;
  onChange: (tab: InboxCategory, chosen: boolean) => void;
}

/** Lets the user choose any number of inbox tabs. */
export function TabChoice({ label, tabs, isChosen, fixed, disabled, onChange }: TabChoiceProps) {
  const t = useT();
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset brings its own frame and legend
    <div role="group" aria-label={label} className="flex w-full flex-wrap gap-2">
      {tabs.map((tab) => {
        const chosen = tab === fixed || isChosen(tab);
        return (
          // biome-ignore lint/a11y/useSemanticElements: the checkbox and its label are drawn as one element
          <button
            key={tab}
            type="button"
            role="checkbox"
            aria-checked={chosen}
            disabled={disabled || tab === fixed}
            onClick={() => onChange(tab, !chosen)}
            className={classes(
              "inline-flex h-8 items-center gap-1.5 rounded-full border px-3 text-sm transition-colors disabled:opacity-55",
              chosen ? "border-accent bg-accent-soft" : "border-line-strong text-muted hover:bg-hover",
            )}
          >
            {chosen && <Check aria-hidden className="size-3.5 text-accent" strokeWidth={3} />}
            {t(tabKey(tab))}
          </button>
        );
      })}
    </div>
  );
}
