import type { AvatarStyle } from "../../../common/records/settings";
import { Avatar } from "../../avatars/Avatar";
import { useT } from "../../i18n/useT";
import { editSettings } from "../../store/edits";
import { classes } from "../../ui/classes";
import { Radio, RadioGroup } from "../../ui/RadioGroup";
import { SettingBlock } from "../SettingRow";
import { useSettings } from "../useSettings";

const STYLES: readonly AvatarStyle[] = ["classic", "badge", "pattern", "monogram", "creature"];

const SAMPLES = [
  { name: "Mali Srisuk", email: "mali@example.com" },
  { name: "Jonas Berg", email: "jonas@example.org" },
  { name: "Aiko Tanaka", email: "aiko@example.net" },
];

export function AvatarStylePicker() {
  const t = useT();
  const { avatarStyle } = useSettings();
  return (
    <SettingBlock anchor="avatarStyle">
      <RadioGroup
        label={t("settings.avatarStyle")}
        className="grid grid-cols-[repeat(auto-fill,minmax(15rem,1fr))] gap-2"
      >
        {STYLES.map((style) => (
          <Radio
            key={style}
            checked={style === avatarStyle}
            onClick={() => editSettings(() => ({ avatarStyle: style }))}
            className={classes(
              "flex flex-col gap-2 rounded-lg border p-3 text-left transition-colors",
              style === avatarStyle ? "border-accent bg-accent-soft" : "hover:bg-hover",
            )}
          >
            <span className="flex gap-2">
              {SAMPLES.map((person) => (
                <Avatar key={person.email} address={person} size={28} style={style} />
              ))}
            </span>
            <span>
              <span className="block text-sm font-medium">
                {t(`settings.avatar.${style}`)}
                {style === "classic" && ` ${t("settings.avatar.default")}`}
              </span>
              <span className="block text-xs text-muted">{t(`settings.avatar.${style}Hint`)}</span>
            </span>
          </Radio>
        ))}
      </RadioGroup>
    </SettingBlock>
  );
}
