import { SettingChoice } from "../SettingChoice";
import { SettingGroup } from "../SettingRow";
import { SettingToggle } from "../SettingToggle";

export function ReadingPage() {
  return (
    <SettingGroup>
      <SettingChoice anchor="remoteImages" setting="images" choices={["block", "allow"]} />
      <SettingChoice anchor="darkMail" setting="darkMail" choices={["adapt", "light"]} />
      <SettingToggle anchor="riskWarnings" setting="riskWarnings" />
    </SettingGroup>
  );
}
