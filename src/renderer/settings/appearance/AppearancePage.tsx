import { useT } from "../../i18n/useT";
import { editSettings } from "../../store/edits";
import { SettingGroup, SettingRow, SettingSelect } from "../SettingRow";
import { useSettings } from "../useSettings";
import { AvatarStylePicker } from "./AvatarStylePicker";
import { GlassControls } from "./GlassControls";
import { ThemePicker } from "./ThemePicker";

export function AppearancePage() {
  const t = useT();
  const settings = useSettings();
  return (
    <>
      <SettingGroup>
        <SettingRow anchor="theme">
          <ThemePicker
            value={settings.theme}
            glass={settings.glass}
            onChange={(theme) => editSettings(() => ({ theme }))}
          />
        </SettingRow>
        <SettingSelect
          anchor="density"
          value={settings.density}
          options={(["comfortable", "compact"] as const).map((value) => ({
            value,
            label: t(`settings.density.${value}`),
          }))}
          onChange={(density) => editSettings(() => ({ density }))}
        />
        <SettingSelect
          anchor="readingPane"
          value={settings.readingPane}
          options={(["right", "bottom", "off"] as const).map((value) => ({
            value,
            label: t(`settings.readingPane.${value}`),
          }))}
          onChange={(readingPane) => editSettings(() => ({ readingPane }))}
        />
      </SettingGroup>
      <GlassControls />
      <AvatarStylePicker
        value={settings.avatarStyle}
        onChange={(avatarStyle) => editSettings(() => ({ avatarStyle }))}
      />
    </>
  );
}
