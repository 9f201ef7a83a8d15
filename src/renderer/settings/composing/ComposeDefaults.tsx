import type { AppSettings } from "../../../common/records/settings";
import { toComposeTextStyle } from "../../compose/composeTextStyle";
import {
  DEFAULT_FONT,
  FONT_FAMILIES,
  fontLabel,
  NAMED_SIZES,
  NORMAL_SIZE_PX,
  PALETTE,
  PX_SIZES,
} from "../../compose/editor/formats";
import { useT } from "../../i18n/useT";
import { editSettingsPart } from "../../store/edits";
import { Select } from "../../ui/Select";
import { SettingGroup, SettingRow } from "../SettingRow";
import { SettingToggle } from "../SettingToggle";
import { useSettings } from "../useSettings";

/** Black, three greys, and two rows of other colours, the darker one first. */
const COLOURS = [...PALETTE[0]!.slice(0, 4), ...PALETTE[6]!, ...PALETTE[5]!];

/** The look that new messages start with. */
export function ComposeDefaults() {
  const t = useT();
  const { compose } = useSettings();
  const change = (patch: Partial<AppSettings["compose"]>) => editSettingsPart("compose", () => patch);
  const { font, sizePx, color } = toComposeTextStyle(compose);
  const sizes = [
    ...NAMED_SIZES.map(({ px, labelKey }) => ({ value: String(px), label: t(labelKey) })),
    ...PX_SIZES.filter((px) => !NAMED_SIZES.some((named) => named.px === px)).map((px) => ({
      value: String(px),
      label: t("editor.size.px", { n: px }),
    })),
  ];
  return (
    <SettingGroup>
      <SettingRow anchor="composeStyle">
        <div className="flex w-full flex-wrap gap-2">
          <Select
            label={t("editor.font")}
            value={font.id}
            options={FONT_FAMILIES.map((one) => ({ value: one.id, label: fontLabel(one, t) }))}
            onChange={(id) => change({ fontFamily: id === DEFAULT_FONT.id ? "" : id })}
          />
          <Select
            label={t("editor.size")}
            value={String(sizePx)}
            options={sizes}
            onChange={(px) => change({ fontSize: Number(px) === NORMAL_SIZE_PX ? "" : `${px}px` })}
          />
          <Select
            label={t("editor.colorText")}
            value={color}
            options={[
              { value: "", label: t("settings.composeColorDefault") },
              ...COLOURS.map((value) => ({ value, label: value, color: value })),
            ]}
            onChange={(value) => change({ color: value })}
          />
        </div>
        <p
          className="w-full overflow-hidden rounded-md border bg-raised px-3 py-2 leading-normal"
          style={{ fontFamily: font.stack, fontSize: sizePx, ...(color && { color }) }}
        >
          {t("settings.composePreview")}
        </p>
      </SettingRow>
      <SettingToggle anchor="composeFormatting" setting="compose.showFormatting" />
    </SettingGroup>
  );
}
