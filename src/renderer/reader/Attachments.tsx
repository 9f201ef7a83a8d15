import { Paperclip } from "lucide-react";
import { useState } from "react";
import type { Attachment } from "../../common/records/messages";
import { formatBytes } from "../format/numbers";
import { useT } from "../i18n/useT";
import { Button } from "../ui/Button";
import { ErrorBoundary } from "../ui/ErrorBoundary";
import { isPreviewableImage, listedFiles } from "./attachmentKinds";
import { openFile, previewFile, saveFile } from "./fileActions";
import { ImageThumbs } from "./ImageThumbs";
import { Lightbox } from "./Lightbox";

/** A malicious mail can have thousands of attachments, which take seconds to draw. */
const INITIAL_MAX = 100;

/** A message's attachments, with previews of the pictures. */
export function Attachments({ attachments }: { attachments: Attachment[] }) {
  const t = useT();
  const [listedMax, setListedMax] = useState(INITIAL_MAX);
  const [openIndex, setOpenIndex] = useState<number | null>(null);
  const files = listedFiles(attachments);
  const listed = files.slice(0, listedMax);
  const pictures = listed.filter(isPreviewableImage);
  if (files.length === 0) return null;

  const show = (file: Attachment) => {
    const at = pictures.indexOf(file);
    if (at >= 0) setOpenIndex(at);
    else void previewFile(file);
  };
  return (
    <div className="space-y-3 border-t px-5 py-3">
      {pictures.length > 0 && <ImageThumbs images={pictures} onOpen={setOpenIndex} />}
      <ul className="flex flex-wrap gap-2">
        {listed.map((file) => (
          <li key={file.id} className="max-w-full min-w-0">
            <ErrorBoundary resetKey={file}>
              <FileLine file={file} onShow={() => show(file)} />
            </ErrorBoundary>
          </li>
        ))}
      </ul>
      {listed.length < files.length && (
        <Button size="sm" onClick={() => setListedMax(files.length)}>
          {t("reading.showWhole")}
        </Button>
      )}
      {openIndex !== null && (
        <Lightbox
          images={pictures}
          index={openIndex}
          onClose={() => setOpenIndex(null)}
          onIndex={setOpenIndex}
        />
      )}
    </div>
  );
}

function FileLine({ file, onShow }: { file: Attachment; onShow: () => void }) {
  const t = useT();
  return (
    <div className="flex items-center gap-1 rounded-lg border bg-sunken py-0.5 pr-1 pl-2.5 text-sm">
      <Paperclip aria-hidden className="size-3.5 shrink-0 text-muted" />
      <button
        type="button"
        data-tip={t("reading.previewFile", { name: file.filename })}
        onClick={onShow}
        className="mx-1 min-w-0 truncate font-medium hover:underline"
      >
        <bdi>{file.filename}</bdi>
      </button>
      <span className="shrink-0 text-xs text-muted tabular-nums">{formatBytes(file.size)}</span>
      <Button variant="quiet" size="sm" onClick={() => openFile(file)}>
        {t("common.open")}
      </Button>
      <Button variant="quiet" size="sm" onClick={() => saveFile(file)}>
        {t("common.saveAs")}
      </Button>
    </div>
  );
}
