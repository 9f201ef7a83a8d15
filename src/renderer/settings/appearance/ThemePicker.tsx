import { Check } from "lucide-react";
import type { ThemeMode } from "../../../common/records/settings";
import { useT } from "../../i18n/useT";
import { editSettings } from "../../store/edits";
import { classes } from "../../ui/classes";
import { Radio, RadioGroup } from "../../ui/RadioGroup";
import { useSettings } from "../useSettings";

const SCHEMES: Record<ThemeMode, ("light" | "dark")[]> = {
  system: ["light", "dark"],
  light: ["light"],
  dark: ["dark"],
};

export function ThemePicker() {
  const t = useT();
  const { theme, glass } = useSettings();
  return (
    <RadioGroup label={t("settings.theme")} className="flex flex-wrap gap-3">
      {(Object.keys(SCHEMES) as ThemeMode[]).map((mode) => (
        <Radio
          key={mode}
          checked={mode === theme}
          onClick={() => editSettings(() => ({ theme: mode }))}
          className="w-26 rounded-lg text-xs"
        >
          <span
            className={classes(
              "relative flex h-16 overflow-hidden rounded-lg border-2",
              mode === theme ? "border-accent" : "border-line hover:border-line-strong",
            )}
          >
            {SCHEMES[mode].map((scheme) => (
              <Mini key={scheme} scheme={scheme} glass={glass} />
            ))}
            {mode === theme && (
              <span className="absolute top-1 right-1 grid size-4 place-items-center rounded-full bg-accent text-on-accent">
                <Check aria-hidden className="size-2.5" strokeWidth={4} />
              </span>
            )}
          </span>
          <span className={classes("mt-1.5 block", mode === theme ? "font-semibold" : "text-muted")}>
            {t(`settings.theme.${mode}`)}
          </span>
        </Radio>
      ))}
    </RadioGroup>
  );
}

/** A miniature of the window in a given theme, which need not be the current one. */
function Mini({ scheme, glass }: { scheme: "light" | "dark"; glass: boolean }) {
  return (
    <span className={classes("theme-sample flex flex-1 gap-1 bg-canvas p-1.5", scheme, glass && "glass")}>
      <span className="w-1.5 rounded-xs bg-pressed" />
      <span className="flex flex-1 flex-col gap-1 rounded-sm border bg-surface p-1.5">
        <span className="h-1 w-3/4 rounded-full bg-ink" />
        <span className="h-0.5 rounded-full bg-faint" />
        <span className="h-0.5 w-2/3 rounded-full bg-faint" />
        <span className="mt-auto h-1.5 w-4 rounded-full bg-accent" />
      </span>
    </span>
  );
}
