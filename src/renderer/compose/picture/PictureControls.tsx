import type { Node } from "@tiptap/pm/model";
import { type PointerEvent, useEffect, useState } from "react";
import { useT } from "../../i18n/useT";
import { keepFocus } from "../../ui/keepFocus";
import { PictureBar } from "./PictureBar";
import type { PictureView } from "./PictureView";
import { dragWidth, maxWidth, setPictureWidth } from "./widths";

const CORNERS = ["nw", "ne", "sw", "se"] as const;

/** Handles, live size and bar of the selected picture. */
export function PictureControls({ view, node }: { view: PictureView; node: Node }) {
  const t = useT();
  const [drag, setDrag] = useState<{ w: number; h: number } | null>(null);
  const natural = useNaturalWidth(view.image);
  const { editor } = view;
  const width: number | null = node.attrs.width;

  const setWidth = (px: number | null) => {
    const position = view.getPosition();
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
      view.setDisplayWidth(w);
      setDrag({ w, h: Math.round(w * ratio) });
    };
    const move = (moved: globalThis.PointerEvent) => {
      w = dragWidth(start, moved.clientX - startX, side, max);
      show();
    };
    const end = () => {
      handle.removeEventListener("pointermove", move);
      setDrag(null);
      view.setDisplayWidth(width);
      if (w !== Math.round(start) && w !== width) setWidth(w);
    };
    handle.setPointerCapture(event.pointerId);
    handle.addEventListener("pointermove", move);
    handle.addEventListener("lostpointercapture", end, { once: true });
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
