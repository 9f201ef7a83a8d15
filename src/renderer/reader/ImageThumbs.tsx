import type { Attachment } from "../../common/records/messages";
import { formatBytes } from "../format/numbers";
import { useT } from "../i18n/useT";
import { Spinner } from "../ui/Spinner";
import { useAttachmentPicture } from "./dataUrls";

export function ImageThumbs({ images, onOpen }: { images: Attachment[]; onOpen: (index: number) => void }) {
  return (
    <div className="flex flex-wrap gap-2">
      {images.map((image, index) => (
        <PictureThumb key={image.id} attachment={image} onClick={() => onOpen(index)} />
      ))}
    </div>
  );
}

function PictureThumb({ attachment, onClick }: { attachment: Attachment; onClick: () => void }) {
  const t = useT();
  const { url, loading, onError } = useAttachmentPicture(attachment.id);
  return (
    <button
      type="button"
      onClick={onClick}
      data-tip={`${attachment.filename} · ${formatBytes(attachment.size)}`}
      className="group relative grid h-24 w-32 grid-cols-1 grid-rows-1 place-items-center overflow-hidden rounded-lg border bg-sunken text-xs text-muted"
    >
      {url && (
        <img
          src={url}
          alt={attachment.filename}
          draggable={false}
          onError={onError}
          className="size-full object-cover"
        />
      )}
      {loading && <Spinner />}
      {!url && !loading && t("attach.previewUnavailable")}
      <span className="absolute inset-x-0 bottom-0 truncate bg-black/65 px-2 py-1 text-left text-2xs text-white opacity-0 group-hover:opacity-100">
        {attachment.filename}
      </span>
    </button>
  );
}
