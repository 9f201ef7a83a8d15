import { useT } from "../../i18n/useT";
import { Pop, PopItem } from "./Pop";
import { ALIGNMENTS, type ToolMenuProps } from "./toolState";

export function AlignMenu({ state, run }: ToolMenuProps) {
  const t = useT();
  const Current = ALIGNMENTS.find(([name]) => name === state.alignment)![1];
  return (
    <Pop label={t("editor.align")} trigger={<Current aria-hidden />}>
      {() =>
        ALIGNMENTS.map(([name, Icon]) => (
          <PopItem
            key={name}
            ticked={name === state.alignment}
            onPick={() =>
              run((chain) => (name === "left" ? chain.unsetTextAlign() : chain.setTextAlign(name)))
            }
          >
            <Icon aria-hidden className="size-4" />
            {t(`editor.align.${name}`)}
          </PopItem>
        ))
      }
    </Pop>
  );
}
