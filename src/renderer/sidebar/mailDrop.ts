import { type DragEvent, useState } from "react";
import { useStore } from "../store/store";

/** The drag data type that carries the ids of dragged messages. */
export const MAIL_DRAG = "text/nuvelo-ids";

const carriesMail = (event: DragEvent) => event.dataTransfer.types.includes(MAIL_DRAG);

function droppedIds(event: DragEvent): string[] {
  const ids = event.dataTransfer.getData(MAIL_DRAG).split(",").filter(Boolean);
  return ids.length > 0 ? ids : useStore.getState().currentIds();
}

/** Makes an element a drop target for messages; it accepts nothing else. */
export function useMailDrop(onDrop: ((ids: string[]) => void) | null) {
  const [over, setOver] = useState(false);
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
  return { over: over && onDrop !== null, handlers: handlers ?? {} };
}
