import { editSettings } from "../../store/edits";
import { SettingChoice } from "../SettingChoice";
import { SettingGroup, SettingRow } from "../SettingRow";
import { useSettings } from "../useSettings";
import { AvatarStylePicker } from "./AvatarStylePicker";
import { GlassControls } from "./GlassControls";
import { ThemePicker } from "./ThemePicker";

export function AppearancePage() {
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
        <SettingChoice anchor="density" setting="density" choices={["comfortable", "compact"]} />
        <SettingChoice anchor="readingPane" setting="readingPane" choices={["right", "bottom", "off"]} />
      </SettingGroup>
      <GlassControls />
      <AvatarStylePicker
        value={settings.avatarStyle}
        onChange={(avatarStyle) => editSettings(() => ({ avatarStyle }))}
      />
    </>
  );
}
