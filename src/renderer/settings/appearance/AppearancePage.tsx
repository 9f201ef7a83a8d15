import { SettingChoice } from "../SettingChoice";
import { SettingGroup, SettingRow } from "../SettingRow";
import { AvatarStylePicker } from "./AvatarStylePicker";
import { GlassControls } from "./GlassControls";
import { ThemePicker } from "./ThemePicker";

export function AppearancePage() {
  return (
    <>
      <SettingGroup>
        <SettingRow anchor="theme">
          <ThemePicker />
        </SettingRow>
        <SettingChoice anchor="density" setting="density" choices={["comfortable", "compact"]} />
        <SettingChoice anchor="readingPane" setting="readingPane" choices={["right", "bottom", "off"]} />
      </SettingGroup>
      <GlassControls />
      <AvatarStylePicker />
    </>
  );
}
