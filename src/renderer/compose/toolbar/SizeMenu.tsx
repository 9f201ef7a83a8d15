import { Type } from "lucide-react";
import { useT } from "../../i18n/useT";
import { MenuSeparator } from "../../ui/Menu";
import { useComposeTextStyle } from "../composeTextStyle";
import { NAMED_SIZES, PX_SIZES } from "../editor/formats";
import { DropdownArrow, Pop, PopItem } from "./Pop";
import type { ToolMenuProps } from "./toolState";

export function SizeMenu({ state, run }: ToolMenuProps) {
  const t = useT();
  const { sizePx: defaultSizePx } = useComposeTextStyle();
  const size = state.fontSize ?? defaultSizePx;
  const named = NAMED_SIZES.find(({ px }) => px === size);
  const trigger = (
    <>
      <Type aria-hidden />
      {!named && size}
      <DropdownArrow />
    </>
  );
  return (
    <Pop label={t("editor.size")} trigger={trigger}>
      {() => (
        <>
          {NAMED_SIZES.map(({ id, labelKey, px }) => (
            <PopItem
              key={id}
              ticked={named?.id === id}
              style={{ fontSize: Math.min(px, 22) }}
              onPick={() =>
                run((chain) => (px === defaultSizePx ? chain.unsetFontSize() : chain.setFontSize(`${px}px`)))
              }
            >
              {t(labelKey)}
            </PopItem>
          ))}
          <MenuSeparator />
          {PX_SIZES.map((px) => (
            <PopItem
              key={px}
              ticked={!named && px === size}
              onPick={() => run((chain) => chain.setFontSize(`${px}px`))}
            >
              {t("editor.size.px", { n: px })}
            </PopItem>
          ))}
        </>
      )}
    </Pop>
  );
}
