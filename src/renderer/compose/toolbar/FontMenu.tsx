import { useT } from "../../i18n/useT";
import { useComposeTextStyle } from "../composeTextStyle";
import { FONT_FAMILIES, fontByStack, fontLabel } from "../editor/formats";
import { DropdownArrow, Pop, PopItem } from "./Pop";
import type { ToolMenuProps } from "./toolState";

export function FontMenu({ state, run }: ToolMenuProps) {
  const t = useT();
  const { font: defaultFont } = useComposeTextStyle();
  const current = state.fontFamily ? fontByStack(state.fontFamily) : defaultFont;
  const name = current ? fontLabel(current, t) : state.fontFamily?.split(",")[0]?.replace(/["']/g, "").trim();
  const trigger = (
    <>
      <span className="w-20 truncate text-left" style={{ fontFamily: (current ?? defaultFont).stack }}>
        {name}
      </span>
      <DropdownArrow />
    </>
  );
  return (
    <Pop label={t("editor.font")} trigger={trigger}>
      {() =>
        FONT_FAMILIES.map((font) => (
          <PopItem
            key={font.id}
            ticked={font === current}
            style={{ fontFamily: font.stack }}
            onPick={() =>
              run((chain) =>
                font === defaultFont ? chain.unsetFontFamily() : chain.setFontFamily(font.stack),
              )
            }
          >
            {fontLabel(font, t)}
          </PopItem>
        ))
      }
    </Pop>
  );
}
