import { closeHistory } from "@tiptap/pm/history";
import type { Node } from "@tiptap/pm/model";
import { NodeSelection } from "@tiptap/pm/state";
import { useEditorState } from "@tiptap/react";
import { AlignCenter, AlignLeft, AlignRight, Trash2 } from "lucide-react";
import { type KeyboardEvent, type PointerEvent, useEffect, useState } from "react";
import { useT } from "../../i18n/useT";
import { classes } from "../../ui/classes";
import { keepFocus } from "../toolbar/ToolbarButton";
import type { PictureView } from "./PictureView";
import { setPictureWidth } from "./ResizableImage";
import { activePreset, dragWidth, maxWidth, PRESETS, type Preset } from "./widths";

const CORNERS = ["nw", "ne", "sw", "se"] as const;
const PRESET_NAMES: Preset[] = ["small", "medium", "large", "original"];
const ALIGNMENTS = [
  ["left", "editor.picture.alignLeft", AlignLeft],
  ["center", "editor.picture.alignCenter", AlignCenter],
  ["right", "editor.picture.alignRight", AlignRight],
] as const;

interface Size {
  w: number;
  h: number;
}

/** Handles, live size and bar of the selected picture. */
export function PictureControls({ view, node }: { view: PictureView; node: Node }) {
  const t = useT();
  const [drag, setDrag] = useState<Size | null>(null);
  const natural = useNaturalWidth(view.image);
  const { editor } = view;
  const width: number | null = node.attrs.width;

  const setWidth = (px: number | null) => {
    const position = view.position();
    if (position !== undefined) setPictureWidth(editor, position, px);
  };

  const startDrag = (event: PointerEvent<HTMLElement>, corner: (typeof CORNERS)[number]) => {
    if (event.button !== 0) return;
    event.preventDefault();
    event.stopPropagation();
    const handle = event.currentTarget;
    const { image } = view;
    const box = image.getBoundingClientRect();
    const start = box.width || width || image.naturalWidth;
    const ratio = image.naturalWidth
      ? image.naturalHeight / image.naturalWidth
      : box.height / Math.max(1, box.width);
    const side = corner.endsWith("w") ? "left" : "right";
    const max = maxWidth(editor);
    const startX = event.clientX;
    let w = Math.round(start);
    const show = () => {
      view.showWidth(w);
      setDrag({ w, h: Math.round(w * ratio) });
    };
    const move = (moved: globalThis.PointerEvent) => {
      w = dragWidth(start, moved.clientX - startX, side, max);
      show();
    };
    const end = () => {
      handle.removeEventListener("pointermove", move);
      handle.removeEventListener("pointerup", end);
      handle.removeEventListener("pointercancel", end);
      setDrag(null);
      view.showWidth(width);
      if (w !== Math.round(start) && w !== width) setWidth(w);
    };
    handle.setPointerCapture(event.pointerId);
    handle.addEventListener("pointermove", move);
    handle.addEventListener("pointerup", end);
    handle.addEventListener("pointercancel", end);
    show();
  };

  return (
    <>
      {CORNERS.map((corner) => (
        <span
          key={corner}
          aria-hidden
          className={`nuvelo-image-handle nuvelo-image-handle-${corner}`}
          onDragStart={keepFocus}
          onMouseDown={keepFocus}
          onPointerDown={(event) => startDrag(event, corner)}
        />
      ))}
      {drag && <span className="nuvelo-image-size">{t("editor.picture.size", { ...drag })}</span>}
      <PictureBar view={view} width={drag?.w ?? width} natural={natural} onWidth={setWidth} />
    </>
  );
}

function useNaturalWidth(image: HTMLImageElement): number | null {
  const [natural, setNatural] = useState(image.naturalWidth || null);
  useEffect(() => {
    const read = () => setNatural(image.naturalWidth || null);
    image.addEventListener("load", read);
    return () => image.removeEventListener("load", read);
  }, [image]);
  return natural;
}

interface PictureBarProps {
  view: PictureView;
  width: number | null;
  natural: number | null;
  onWidth: (width: number | null) => void;
}

function PictureBar({ view, width, natural, onWidth }: PictureBarProps) {
  const t = useT();
  const { editor } = view;
  /** The alignment of the paragraph around the picture; null where a picture cannot be aligned. */
  const alignment = useEditorState({
    editor,
    selector: ({ editor }) => {
      const position = view.position();
      const parent = position === undefined ? null : editor.state.doc.resolve(position).parent;
      return parent?.type.name === "paragraph" ? (parent.attrs.textAlign ?? "left") : null;
    },
  });

  const align = (wanted: string) => {
    const position = view.position();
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
    const buttons = [...event.currentTarget.querySelectorAll("button")];
    const step = { ArrowRight: 1, ArrowLeft: -1 }[event.key];
    if (step) {
      event.preventDefault();
      const at = buttons.indexOf(document.activeElement as HTMLButtonElement);
      buttons[(at + step + buttons.length) % buttons.length]?.focus();
    }
    if (event.key === "Escape") {
      event.preventDefault();
      event.stopPropagation();
      const position = view.position();
      editor.view.focus();
      if (position !== undefined) editor.commands.setNodeSelection(position);
    }
  };

  const preset = activePreset(width, natural);
  return (
    <div
      role="toolbar"
      aria-label={t("editor.picture")}
      data-picture-bar=""
      data-align={alignment ?? "left"}
      className="nuvelo-image-bar"
      onKeyDown={onKeyDown}
      onMouseDown={keepFocus}
    >
      {PRESET_NAMES.map((name) => (
        <BarButton
          key={name}
          pressed={name === preset}
          onClick={() =>
            onWidth(name === "original" ? natural || view.image.naturalWidth || null : PRESETS[name])
          }
        >
          {t(`editor.picture.${name}`)}
        </BarButton>
      ))}
      {alignment !== null && (
        <>
          <i />
          {ALIGNMENTS.map(([name, label, Icon]) => (
            <BarButton key={name} label={t(label)} pressed={name === alignment} onClick={() => align(name)}>
              <Icon aria-hidden className="size-4" />
            </BarButton>
          ))}
        </>
      )}
      <i />
      <span className="px-1 whitespace-nowrap text-muted">
        {width ? t("editor.picture.px", { w: width }) : t("editor.picture.auto")}
      </span>
      <BarButton
        label={t("editor.picture.remove")}
        onClick={() => {
          const position = view.position();
          if (position === undefined) return;
          const { doc, tr } = editor.state;
          editor.view.focus();
          editor.view.dispatch(tr.setSelection(NodeSelection.create(doc, position)).deleteSelection());
        }}
      >
        <Trash2 aria-hidden className="size-4" />
      </BarButton>
    </div>
  );
}

interface BarButtonProps {
  /** Where a drawing stands for the words. */
  label?: string;
  pressed?: boolean;
  onClick: () => void;
  children: React.ReactNode;
}

function BarButton({ label, pressed, onClick, children }: BarButtonProps) {
  return (
    <button
      type="button"
      aria-label={label}
      data-tip={label}
      aria-pressed={pressed}
      onMouseDown={keepFocus}
      onClick={onClick}
      className={classes(
        "inline-flex h-6 items-center rounded-sm px-1.5 whitespace-nowrap",
        pressed ? "bg-accent-soft text-accent" : "hover:bg-hover",
      )}
    >
      {children}
    </button>
  );
}
