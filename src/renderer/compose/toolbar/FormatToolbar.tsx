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
import { AlignMenu } from "./AlignMenu";
import { ColorMenu } from "./ColorMenu";
import { FontMenu } from "./FontMenu";
import { MoreMenu } from "./MoreMenu";
import { SizeMenu } from "./SizeMenu";
import { ToolbarButton, ToolbarSeparator } from "./ToolbarButton";
import { type RunCommand, readToolState, type ToolState } from "./toolState";
import { useRovingToolbar } from "./useRovingToolbar";

export function FormatToolbar({ editor }: { editor: Editor }) {
  const t = useT();
  const roving = useRovingToolbar();
  const state = useEditorState({ editor, selector: ({ editor }) => readToolState(editor) });
  const run: RunCommand = (command) => command(editor.chain().focus()).run();

  const pressedWhen = (name: ToolState["activeFormats"][number]) => ({
    pressed: state.activeFormats.includes(name),
  });
  const tool = (
    Icon: LucideIcon,
    label: MessageKey,
    command: Parameters<RunCommand>[0],
    look?: { pressed?: boolean; disabled?: boolean },
  ) => (
    <ToolbarButton label={t(label)} onClick={() => run(command)} {...look}>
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
      {tool(Undo2, "editor.undo", (chain) => chain.undo(), { disabled: !state.canUndo })}
      {tool(Redo2, "editor.redo", (chain) => chain.redo(), { disabled: !state.canRedo })}
      <ToolbarSeparator />
      <FontMenu state={state} run={run} />
      <SizeMenu state={state} run={run} />
      <ToolbarSeparator />
      {tool(Bold, "editor.bold", (chain) => chain.toggleBold(), pressedWhen("bold"))}
      {tool(Italic, "editor.italic", (chain) => chain.toggleItalic(), pressedWhen("italic"))}
      {tool(Underline, "editor.underline", (chain) => chain.toggleUnderline(), pressedWhen("underline"))}
      <ColorMenu state={state} run={run} />
      <AlignMenu state={state} run={run} />
      <ToolbarSeparator />
      {tool(ListOrdered, "editor.numbered", (chain) => chain.toggleOrderedList(), pressedWhen("orderedList"))}
      {tool(List, "editor.bullets", (chain) => chain.toggleBulletList(), pressedWhen("bulletList"))}
      {tool(IndentDecrease, "editor.outdent", (chain) => chain.outdent())}
      {tool(IndentIncrease, "editor.indent", (chain) => chain.indent())}
      {tool(TextQuote, "editor.quote", (chain) => chain.toggleBlockquote(), pressedWhen("blockquote"))}
      {tool(Strikethrough, "editor.strike", (chain) => chain.toggleStrike(), pressedWhen("strike"))}
      <MoreMenu state={state} run={run} />
      {tool(RemoveFormatting, "editor.clear", (chain) => chain.clearFormatting())}
    </div>
  );
}
