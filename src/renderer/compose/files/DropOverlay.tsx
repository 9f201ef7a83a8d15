import { ImagePlus, type LucideIcon, Paperclip } from "lucide-react";
import { type DragEvent, useState } from "react";
import { useT } from "../../i18n/useT";
import { classes } from "../../ui/classes";
import { filesFrom } from "./draggedFiles";

type FilesHandler = (files: File[]) => void;

interface DropOverlayProps {
  onDropInline: FilesHandler;
  onDropAttach: FilesHandler;
  /** Called when files are dropped, to remove the overlay. */
  onLeave: () => void;
}

/** Covers the compose window while files are dragged over it, and offers to insert or attach them. */
export function DropOverlay({ onDropInline, onDropAttach, onLeave }: DropOverlayProps) {
  const t = useT();
  const [hoveredZone, setHoveredZone] = useState<"inline" | "attach" | null>(null);

  const zoneProps = (name: "inline" | "attach", take: FilesHandler) => ({
    lit: hoveredZone === name,
    onDragOver(event: DragEvent) {
      event.preventDefault();
      event.dataTransfer.dropEffect = "copy";
      setHoveredZone(name);
    },
    onDrop(event: DragEvent) {
      event.preventDefault();
      event.stopPropagation();
      const files = filesFrom(event.dataTransfer);
      onLeave();
      take(files);
    },
  });

  return (
    <div className="absolute inset-0 z-10 flex flex-col gap-3 bg-raised p-4">
      <Zone
        icon={ImagePlus}
        title={t("editor.drop.inline")}
        hint={t("editor.drop.inlineHint")}
        className="flex-1"
        {...zoneProps("inline", onDropInline)}
      />
      <Zone
        icon={Paperclip}
        title={t("editor.drop.attach")}
        className="h-28"
        {...zoneProps("attach", onDropAttach)}
      />
    </div>
  );
}

interface ZoneProps {
  icon: LucideIcon;
  title: string;
  hint?: string;
  lit: boolean;
  className: string;
  onDragOver: (event: DragEvent) => void;
  onDrop: (event: DragEvent) => void;
}

function Zone({ icon: Icon, title, hint, lit, className, ...events }: ZoneProps) {
  return (
    <div
      className={classes(
        "grid place-content-center justify-items-center gap-1 rounded-lg border-2 border-dashed text-center transition-colors",
        lit ? "border-accent bg-accent-soft text-accent" : "border-line-strong text-muted",
        className,
      )}
      {...events}
    >
      <Icon aria-hidden className="pointer-events-none mb-1 size-7" />
      <strong className="pointer-events-none text-base">{title}</strong>
      {hint && <span className="pointer-events-none text-sm">{hint}</span>}
    </div>
  );
}
