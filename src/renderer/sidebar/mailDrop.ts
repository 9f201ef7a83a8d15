import { type DragEvent, useState } from "react";
import { useStore } from "../store/store";

/** The drag data type that carries the ids of dragged messages. */
export const MAIL_DRAG_TYPE = "text/nuvelo-ids";

const carriesMail = (event: DragEvent) => event.dataTransfer.types.includes(MAIL_DRAG_TYPE);

function droppedIds(event: DragEvent): string[] {
  const ids = event.dataTransfer.getData(MAIL_DRAG_TYPE).split(",").filter(Boolean);
  return ids.length > 0 ? ids : useStore.getState().currentIds();
}

/** Makes an element a drop target for messages; it accepts nothing else. */
export function useMailDrop(onDrop: ((ids: string[]) => void) | null) {
  const [isOver, setOver] = useState(false);
  const handlers = onDrop && {
    onDragOver(event: DragEvent) {
      if (!carriesMail(event)) return;
      event.preventDefault();
      setOver(true);
    },
    onDragLeave: () => setOver(false),
    onDrop(event: DragEvent) {
      setOver(false);
      if (!carriesMail(event)) return;
      event.preventDefault();
      onDrop(droppedIds(event));
    },
  };
  return { isDragOver: isOver && onDrop !== null, handlers: handlers ?? {} };
}
