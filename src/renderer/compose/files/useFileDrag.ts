import { type DragEvent, useRef, useState } from "react";
import { filesFrom, hasExternalFiles } from "./draggedFiles";

/**
 * Tracks whether files are being dragged over the compose window. Each element inside it fires its own enter and
 * leave events, so `depth` counts them.
 */
export function useFileDrag(onDrop: (files: File[]) => void) {
  const depth = useRef(0);
  const [active, setActive] = useState(false);
  const hasFiles = ({ dataTransfer }: DragEvent) => hasExternalFiles(dataTransfer);
  const end = () => {
    depth.current = 0;
    setActive(false);
  };
  const events = {
    onDragEnter(event: DragEvent) {
      if (!hasFiles(event)) return;
      event.preventDefault();
      depth.current++;
      setActive(true);
    },
    onDragLeave(event: DragEvent) {
      if (!hasFiles(event)) return;
      depth.current = Math.max(0, depth.current - 1);
      if (depth.current === 0) setActive(false);
    },
    onDragOver: (event: DragEvent) => event.preventDefault(),
    onDrop(event: DragEvent) {
      end();
      if (event.defaultPrevented || !hasFiles(event)) return;
      event.preventDefault();
      onDrop(filesFrom(event.dataTransfer));
    },
  };
  return { active, end, events };
}
