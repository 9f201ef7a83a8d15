import type { ChainedCommands, Editor } from "@tiptap/core";
import { AlignCenter, AlignJustify, AlignLeft, AlignRight } from "lucide-react";
import { normalizeHex, sizePx } from "../editor/formats";
import { isSelectionRightToLeft } from "../editor/paragraphs";

export const ALIGNMENTS = [
  ["left", AlignLeft],
  ["center", AlignCenter],
  ["right", AlignRight],
  ["justify", AlignJustify],
] as const;

const ACTIVE = [
  "bold",
  "italic",
  "underline",
  "strike",
  "orderedList",
  "bulletList",
  "blockquote",
  "superscript",
  "subscript",
  "code",
  "codeBlock",
] as const;

/** The formatting at the cursor, as the toolbar shows it. */
export function readToolState(editor: Editor) {
  const style = editor.getAttributes("textStyle");
  return {
    canUndo: editor.can().undo(),
    canRedo: editor.can().redo(),
    fontFamily: (style.fontFamily as string | null) ?? null,
    fontSize: sizePx(style.fontSize),
    colour: normalizeHex(style.color),
    highlight: normalizeHex(style.backgroundColor),
    alignment: ALIGNMENTS.find(([name]) => editor.isActive({ textAlign: name }))?.[0] ?? "left",
    rightToLeft: isSelectionRightToLeft(editor.state),
    activeFormats: ACTIVE.filter((name) => editor.isActive(name)),
  };
}
export type ToolState = ReturnType<typeof readToolState>;
/** Runs a command on the text and returns the focus to it. */
export type RunCommand = (command: (chain: ChainedCommands) => ChainedCommands) => void;

/** The props of every toolbar menu. */
export interface ToolMenuProps {
  state: ToolState;
  run: RunCommand;
}
