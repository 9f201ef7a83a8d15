import { useState, useSyncExternalStore } from "react";
import { useT } from "../../i18n/useT";
import { editSettings } from "../../store/edits";
import {
  appearanceHostVersion,
  glassSolidReason,
  previewGlassTransparency,
  subscribeAppearanceHost,
} from "../../theme/documentTheme";
import { Slider } from "../../ui/Slider";
import { SettingGroup, SettingRow } from "../SettingRow";
import { SettingToggle } from "../SettingToggle";
import { useDebouncedSave } from "../useDebouncedSave";
import { useSettings } from "../useSettings";

const DEBOUNCE_MS = 300;
const SOLID_NOTE = { os: "glass.solidOs", unsupported: "glass.solidUnsupported" } as const;

export function GlassControls() {
  const t = useT();
  const settings = useSettings();
  // Renders again when `solidReason` may have changed.
  useSyncExternalStore(subscribeAppearanceHost, appearanceHostVersion);
  const solidReason = glassSolidReason(settings);
  return (
    <SettingGroup anchor="glass">
      <SettingToggle
        anchor="useGlass"
        hint={t(solidReason === null ? "glass.hint" : SOLID_NOTE[solidReason])}
        setting="glass"
      />
      <Transparency
        saved={settings.glassTransparency}
        disabled={!settings.glass || settings.reduceTransparency || solidReason !== null}
      />
      <SettingToggle anchor="reduceTransparency" setting="reduceTransparency" />
    </SettingGroup>
  );
}

/** The window follows the slider immediately; the value is saved when the slider stops. */
function Transparency({ saved, disabled }: { saved: number; disabled: boolean }) {
  const t = useT();
  const [level, setLevel] = useState(saved);
  const [lastSaved, setLastSaved] = useState(saved);
  if (saved !== lastSaved) {
    setLastSaved(saved);
    setLevel(saved);
  }
  const save = useDebouncedSave(
    (glassTransparency: number) => void editSettings(() => ({ glassTransparency })),
    DEBOUNCE_MS,
  );
  const move = (to: number) => {
    setLevel(to);
    previewGlassTransparency(to);
    save.schedule(to);
  };
  return (
    <SettingRow anchor="transparency" dimmed={disabled}>
      <div className="flex w-60 items-center gap-2 text-xs text-muted">
        {t("glass.solid")}
        <Slider
          label={t("glass.transparency")}
          valueText={`${level}%`}
          value={level}
          min={0}
          max={100}
          disabled={disabled}
          onChange={move}
          className="flex-1"
        />
        {t("glass.clear")}
        <span className="w-9 text-right tabular-nums">{level}%</span>
      </div>
    </SettingRow>
  );
}
