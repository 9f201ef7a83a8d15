import { closeHistory } from "@tiptap/pm/history";
import { NodeSelection } from "@tiptap/pm/state";
import { useEditorState } from "@tiptap/react";
import { AlignCenter, AlignLeft, AlignRight, Trash2 } from "lucide-react";
import type { KeyboardEvent } from "react";
import { useT } from "../../i18n/useT";
import { keepFocus } from "../../ui/keepFocus";
import { moveFocus } from "../../ui/moveFocus";
import { ToolbarButton } from "../toolbar/ToolbarButton";
import type { PictureView } from "./PictureView";
import { activePreset, PRESETS, type Preset } from "./widths";

const PRESET_NAMES: Preset[] = ["small", "medium", "large", "original"];

const ALIGNMENTS = [
  ["left", "editor.picture.alignLeft", AlignLeft],
  ["center", "editor.picture.alignCenter", AlignCenter],
  ["right", "editor.picture.alignRight", AlignRight],
] as const;

interface PictureBarProps {
  view: PictureView;
  width: number | null;
  /** The picture's own width in pixels; null until it has loaded. */
  natural: number | null;
  onWidth: (width: number | null) => void;
}

/** The bar is below the picture, which can be taller than the visible part of the text. */
const scrollIntoView = (bar: HTMLElement | null) => bar?.scrollIntoView({ block: "nearest" });

export function PictureBar({ view, width, natural, onWidth }: PictureBarProps) {
  const t = useT();
  const { editor } = view;
  /** The alignment of the paragraph around the picture; null where a picture cannot be aligned. */
  const alignment = useEditorState({
    editor,
    selector: ({ editor }) => {
      const position = view.getPosition();
      const parent = position === undefined ? null : editor.state.doc.resolve(position).parent;
      return parent?.type.name === "paragraph" ? (parent.attrs.textAlign ?? "left") : null;
    },
  });

  const align = (wanted: string) => {
    const position = view.getPosition();
    if (position === undefined) return;
    editor
      .chain()
      .command(({ tr }) => Boolean(closeHistory(tr)))
      .setNodeSelection(position)
      .setTextAlign(wanted)
      .setNodeSelection(position)
      .run();
  };

  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    if (moveFocus(event.currentTarget, "button", event.key)) event.preventDefault();
    if (event.key === "Escape") {
      event.preventDefault();
      event.stopPropagation();
      const position = view.getPosition();
      editor.view.focus();
      if (position !== undefined) editor.commands.setNodeSelection(position);
    }
  };

  const preset = activePreset(width, natural);
  return (
    <div
      ref={scrollIntoView}
      role="toolbar"
      aria-label={t("editor.picture")}
      data-picture-bar=""
      data-align={alignment ?? "left"}
      className="nuvelo-image-bar"
      onKeyDown={onKeyDown}
      onMouseDown={keepFocus}
    >
      {PRESET_NAMES.map((name) => (
        <ToolbarButton
          key={name}
          pressed={name === preset}
          onClick={() => onWidth(name === "original" ? natural : PRESETS[name])}
        >
          {t(`editor.picture.${name}`)}
        </ToolbarButton>
      ))}
      {alignment !== null && (
        <>
          <i />
          {ALIGNMENTS.map(([name, label, Icon]) => (
            <ToolbarButton
              key={name}
              label={t(label)}
              pressed={name === alignment}
              onClick={() => align(name)}
            >
              <Icon aria-hidden className="size-4" />
            </ToolbarButton>
          ))}
        </>
      )}
      <i />
      <span className="px-1 whitespace-nowrap text-muted">
        {width ? t("editor.picture.px", { w: width }) : t("editor.picture.auto")}
      </span>
      <ToolbarButton
        label={t("editor.picture.remove")}
        onClick={() => {
          const position = view.getPosition();
          if (position === undefined) return;
          const { doc, tr } = editor.state;
          editor.view.focus();
          editor.view.dispatch(tr.setSelection(NodeSelection.create(doc, position)).deleteSelection());
        }}
      >
        <Trash2 aria-hidden className="size-4" />
      </ToolbarButton>
    </div>
  );
}
