import type { Editor } from "@tiptap/core";
import { useEditorState } from "@tiptap/react";
import {
  Bold,
  IndentDecrease,
  IndentIncrease,
  Italic,
  List,
  ListOrdered,
  type LucideIcon,
  Redo2,
  RemoveFormatting,
  Strikethrough,
  TextQuote,
  Underline,
  Undo2,
} from "lucide-react";
import type { MessageKey } from "../../../common/i18n/english";
import { useT } from "../../i18n/useT";
import type { Font } from "../editor/formats";
import { AlignMenu } from "./AlignMenu";
import { ColorMenu } from "./ColorMenu";
import { FontMenu } from "./FontMenu";
import { MoreMenu } from "./MoreMenu";
import { SizeMenu } from "./SizeMenu";
import { ToolbarButton, ToolbarSeparator } from "./ToolbarButton";
import { type RunCommand, readToolState } from "./toolState";
import { useRovingToolbar } from "./useRovingToolbar";

interface FormatToolbarProps {
  editor: Editor;
  defaultFont: Font;
  defaultSizePx: number;
}

export function FormatToolbar({ editor, defaultFont, defaultSizePx }: FormatToolbarProps) {
  const t = useT();
  const roving = useRovingToolbar();
  const state = useEditorState({ editor, selector: ({ editor }) => readToolState(editor) });
  const run: RunCommand = (command) => command(editor.chain().focus()).run();

  const tool = (Icon: LucideIcon, label: MessageKey, command: Parameters<RunCommand>[0], name?: string) => (
    <ToolbarButton
      label={t(label)}
      pressed={name === undefined ? undefined : (state.activeFormats as string[]).includes(name)}
      onClick={() => run(command)}
    >
      <Icon aria-hidden />
    </ToolbarButton>
  );

  return (
    <div
      role="toolbar"
      aria-label={t("editor.toolbar")}
      className="flex shrink-0 flex-wrap items-center border-b px-2 py-1"
      {...roving}
    >
      <ToolbarButton
        label={t("editor.undo")}
        disabled={!state.canUndo}
        onClick={() => run((chain) => chain.undo())}
      >
        <Undo2 aria-hidden />
      </ToolbarButton>
      <ToolbarButton
        label={t("editor.redo")}
        disabled={!state.canRedo}
        onClick={() => run((chain) => chain.redo())}
      >
        <Redo2 aria-hidden />
      </ToolbarButton>
      <ToolbarSeparator />
      <FontMenu state={state} run={run} defaultFont={defaultFont} />
      <SizeMenu state={state} run={run} defaultSizePx={defaultSizePx} />
      <ToolbarSeparator />
      {tool(Bold, "editor.bold", (chain) => chain.toggleBold(), "bold")}
      {tool(Italic, "editor.italic", (chain) => chain.toggleItalic(), "italic")}
      {tool(Underline, "editor.underline", (chain) => chain.toggleUnderline(), "underline")}
      <ColorMenu state={state} run={run} />
      <AlignMenu state={state} run={run} />
      <ToolbarSeparator />
      {tool(ListOrdered, "editor.numbered", (chain) => chain.toggleOrderedList(), "orderedList")}
      {tool(List, "editor.bullets", (chain) => chain.toggleBulletList(), "bulletList")}
      {tool(IndentDecrease, "editor.outdent", (chain) => chain.outdent())}
      {tool(IndentIncrease, "editor.indent", (chain) => chain.indent())}
      {tool(TextQuote, "editor.quote", (chain) => chain.toggleBlockquote(), "blockquote")}
      {tool(Strikethrough, "editor.strike", (chain) => chain.toggleStrike(), "strike")}
      <MoreMenu state={state} run={run} />
      {tool(RemoveFormatting, "editor.clear", (chain) => chain.clearFormatting())}
    </div>
  );
}
