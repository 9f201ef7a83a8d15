import type { ChainedCommands, Editor } from "@tiptap/core";
import { useEditorState } from "@tiptap/react";
import { Trash2 } from "lucide-react";
import type { MessageKey } from "../../../common/i18n/english";
import { useT } from "../../i18n/useT";
import { classes } from "../../ui/classes";
import { useRovingToolbar } from "./useRovingToolbar";

const ACTIONS: [MessageKey, (chain: ChainedCommands) => ChainedCommands][] = [
  ["editor.table.rowAbove", (chain) => chain.addRowBefore()],
  ["editor.table.rowBelow", (chain) => chain.addRowAfter()],
  ["editor.table.colLeft", (chain) => chain.addColumnBefore()],
  ["editor.table.colRight", (chain) => chain.addColumnAfter()],
  ["editor.table.header", (chain) => chain.toggleHeaderRow()],
  ["editor.table.delRow", (chain) => chain.deleteRow()],
  ["editor.table.delCol", (chain) => chain.deleteColumn()],
  ["editor.table.delete", (chain) => chain.deleteTable()],
];

/** The actions for the table that the cursor is in. */
export function TableBar({ editor }: { editor: Editor }) {
  const t = useT();
  const roving = useRovingToolbar();
  const inTable = useEditorState({ editor, selector: ({ editor }) => editor.isActive("table") });
  if (!inTable) return null;
  return (
    <div
      role="toolbar"
      aria-label={t("editor.tableBar")}
      className="flex shrink-0 flex-wrap items-center border-t bg-sunken px-3 py-1 text-2xs"
      {...roving}
    >
      <span className="mr-1 font-medium">{t("editor.tableBar")}</span>
      {ACTIONS.map(([label, command]) => {
        const deletes = label.includes(".del");
        return (
          <button
            key={label}
            type="button"
            data-tb=""
            onClick={() => command(editor.chain().focus()).run()}
            className={classes(
              "inline-flex items-center gap-1 rounded-sm px-1 py-0.5 hover:bg-hover",
              deletes && "text-muted hover:text-danger",
            )}
          >
            {label === "editor.table.delete" && <Trash2 aria-hidden className="size-3.5" />}
            {t(label)}
          </button>
        );
      })}
    </div>
  );
}
