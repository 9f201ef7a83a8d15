import { ChevronLeft, ChevronRight, Download, ExternalLink, type LucideIcon, X } from "lucide-react";
import type { KeyboardEvent } from "react";
import type { Attachment } from "../../common/records/messages";
import { formatBytes } from "../format/numbers";
import { useT } from "../i18n/useT";
import { classes } from "../ui/classes";
import { Modal } from "../ui/Modal";
import { Spinner } from "../ui/Spinner";
import { useAttachmentPicture } from "./dataUrls";
import { openFile, saveFile } from "./fileActions";

interface LightboxProps {
  images: Attachment[];
  index: number;
  onClose: () => void;
  /** Called to show another picture. */
  onIndex: (index: number) => void;
}

/** Shows a message's pictures one by one over the whole window. */
export function Lightbox({ images, index, onClose, onIndex }: LightboxProps) {
  const t = useT();
  const image = images[index];
  const { url, loading, onError } = useAttachmentPicture(image?.id);
  if (!image) return null;

  const position = images.length > 1 ? ` · ${index + 1} / ${images.length}` : "";
  const open = () => openFile(image);
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key === "ArrowLeft" && index > 0) onIndex(index - 1);
    if (event.key === "ArrowRight" && index < images.length - 1) onIndex(index + 1);
  };
  return (
    <Modal
      label={image.filename}
      onClose={onClose}
      onKeyDown={onKeyDown}
      onClick={(event) => {
        if (!(event.target as Element).closest("[data-keeps-open]")) onClose();
      }}
      position="flex"
      backdrop="bg-black"
      className="animate-appear flex min-w-0 flex-1 flex-col text-white"
    >
      <header data-keeps-open className="flex items-center gap-1 bg-black/40 py-2 pr-3 pl-4">
        <span className="truncate text-sm font-medium" data-tip={image.filename}>
          {image.filename}
        </span>
        <span className="mr-auto ml-3 shrink-0 text-xs text-white/75 tabular-nums">
          {formatBytes(image.size)}
          {position}
        </span>
        <Tool icon={Download} label={t("common.saveAs")} onClick={() => saveFile(image)} />
        <Tool icon={ExternalLink} label={t("attach.openDefault")} onClick={open} />
        <Tool icon={X} label={t("common.closeEsc")} onClick={onClose} />
      </header>
      <div className="relative grid min-h-0 flex-1 grid-cols-1 grid-rows-1 place-items-center px-17 py-6">
        {index > 0 && (
          <Tool
            icon={ChevronLeft}
            label={t("attach.prev")}
            onClick={() => onIndex(index - 1)}
            className="absolute left-4 bg-black/40"
          />
        )}
        {loading && <Spinner className="size-8 text-white" />}
        {url && (
          <img
            data-keeps-open
            src={url}
            alt={image.filename}
            draggable={false}
            onError={onError}
            // Pictures with a transparent background are mostly dark.
            className="max-h-full max-w-full bg-white object-contain"
          />
        )}
        {!url && !loading && (
          <p className="text-sm">
            {t("attach.cannotPreview")}{" "}
            <button type="button" data-keeps-open onClick={open} className="font-medium underline">
              {t("attach.openItDefault")}
            </button>
          </p>
        )}
        {index < images.length - 1 && (
          <Tool
            icon={ChevronRight}
            label={t("attach.next")}
            onClick={() => onIndex(index + 1)}
            className="absolute right-4 bg-black/40"
          />
        )}
      </div>
    </Modal>
  );
}

function Tool({
  icon: Icon,
  label,
  onClick,
  className,
}: {
  icon: LucideIcon;
  label: string;
  onClick: () => void;
  className?: string;
}) {
  return (
    <button
      type="button"
      data-keeps-open
      aria-label={label}
      data-tip={label}
      onClick={onClick}
      className={classes(
        "z-10 grid size-9 shrink-0 place-items-center rounded-full text-white hover:bg-white/20 focus-visible:outline-white",
        className,
      )}
    >
      <Icon aria-hidden className="size-5" />
    </button>
  );
}
