import {
  Code,
  Ellipsis,
  type LucideIcon,
  Minus,
  PilcrowLeft,
  SquareCode,
  Subscript,
  Superscript,
  Table,
} from "lucide-react";
import type { MessageKey } from "../../../common/i18n/english";
import { useT } from "../../i18n/useT";
import { Pop, PopItem } from "./Pop";
import type { RunCommand, ToolMenuProps, ToolState } from "./toolState";

const NEW_TABLE = { rows: 3, cols: 3, withHeaderRow: false };

const MORE: [MessageKey, LucideIcon, ToolState["activeFormats"][number] | null, Parameters<RunCommand>[0]][] =
  [
    ["editor.superscript", Superscript, "superscript", (chain) => chain.toggleSuperscript()],
    ["editor.subscript", Subscript, "subscript", (chain) => chain.toggleSubscript()],
    ["editor.code", Code, "code", (chain) => chain.toggleCode()],
    ["editor.codeBlock", SquareCode, "codeBlock", (chain) => chain.toggleCodeBlock()],
    ["editor.hr", Minus, null, (chain) => chain.setHorizontalRule()],
    ["editor.table", Table, null, (chain) => chain.leaveObject().insertTable(NEW_TABLE)],
  ];

export function MoreMenu({ state, run }: ToolMenuProps) {
  const t = useT();
  return (
    <Pop label={t("editor.more")} trigger={<Ellipsis aria-hidden />} align="end">
      {() => (
        <>
          {MORE.map(([label, Icon, name, command]) => (
            <PopItem
              key={label}
              ticked={name !== null && state.activeFormats.includes(name)}
              onPick={() => run(command)}
            >
              <Icon aria-hidden className="size-4" />
              {t(label)}
            </PopItem>
          ))}
          <PopItem
            ticked={state.rightToLeft}
            onPick={() => run((chain) => chain.setTextDirection(state.rightToLeft ? "ltr" : "rtl"))}
          >
            <PilcrowLeft aria-hidden className="size-4" />
            {t("editor.rtl")}
          </PopItem>
        </>
      )}
    </Pop>
  );
}
