import { type DragEvent, useState } from "react";
import { filesFrom, hasExternalFiles } from "./draggedFiles";

/** Tracks whether files are being dragged over the compose window. */
export function useFileDrag(onDrop: (files: File[]) => void) {
  const [active, setActive] = useState(false);
  const hasFiles = ({ dataTransfer }: DragEvent) => hasExternalFiles(dataTransfer);
  const end = () => setActive(false);
  const events = {
    onDragEnter(event: DragEvent) {
      if (!hasFiles(event)) return;
      event.preventDefault();
      setActive(true);
    },
    onDragLeave({ currentTarget, relatedTarget }: DragEvent) {
      // Each element inside it is left, too.
      if (!currentTarget.contains(relatedTarget as Node | null)) end();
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
