import { Paperclip, X } from "lucide-react";
import { useId } from "react";
import type { Draft, DraftAttachment } from "../../common/records/drafts";
import { formatBytes } from "../format/numbers";
import { useT } from "../i18n/useT";
import { Button } from "../ui/Button";
import { classes } from "../ui/classes";
import type { OpenDraft } from "./OpenDraft";
import { OverLimitNotice, SizeMeter } from "./size/SizeMeter";
import { shrinkCandidates } from "./size/shrinkPictures";
import { knownSize } from "./size/sizeState";
import type { MessageSize } from "./size/useMessageSize";

interface AttachmentAreaProps {
  draft: Draft;
  openDraft: OpenDraft;
  size: MessageSize;
  sending: boolean;
  onSendAnyway: () => void;
}

/** The attached files and how much of the account's limit the message takes. */
export function AttachmentArea({ draft, openDraft, size, sending, onSendAnyway }: AttachmentAreaProps) {
  const t = useT();
  const { limit, state, shrinking } = size;
  const { attachments } = draft;
  if (attachments.length === 0 && state.verdict === "ok") return null;
  return (
    <div className="@container shrink-0 border-t">
      {/* The meter stands beside the files if they fit in one row, and otherwise below them. */}
      <div className="flex flex-wrap items-center justify-between gap-x-3 px-3 py-2">
        <div className="flex max-h-28 flex-wrap gap-1.5 overflow-y-auto">
          {attachments.map((file, position) => (
            <FileChip
              // biome-ignore lint/suspicious/noArrayIndexKey: two files can be identical except for their position
              key={position}
              file={file}
              over={position === state.crossing}
              onRemove={() => {
                openDraft.clearProblem();
                openDraft.patch({ attachments: openDraft.current.attachments.toSpliced(position, 1) });
              }}
            />
          ))}
        </div>
        {limit && <SizeMeter state={state} limit={limit} />}
      </div>
      {limit && state.verdict === "over" && (
        <OverLimitNotice total={state.estimate.total} limit={limit}>
          {attachments.length > 0 && (
            <Button size="sm" onClick={size.removeLargest}>
              {t("size.removeLargest")}
            </Button>
          )}
          {shrinkCandidates(attachments).length > 0 && (
            <Button size="sm" aria-disabled={shrinking} onClick={() => void size.shrink()}>
              {t(shrinking ? "size.shrinking" : "size.shrink")}
            </Button>
          )}
          <Button size="sm" disabled={sending} onClick={onSendAnyway}>
            {t("size.sendAnyway")}
          </Button>
        </OverLimitNotice>
      )}
    </div>
  );
}

interface FileChipProps {
  file: DraftAttachment;
  /** This file takes the message over the limit. */
  over: boolean;
  onRemove: () => void;
}

function FileChip({ file, over, onRemove }: FileChipProps) {
  const t = useT();
  const id = useId();
  const size = knownSize(file);
  return (
    <span
      data-over={over || undefined}
      title={over ? t("size.fileOver") : undefined}
      className={classes(
        "inline-flex min-h-7 max-w-[calc(50cqw-1rem)] items-center gap-1.5 rounded-md border py-0.5 pr-1 pl-2 text-xs",
        over ? "border-danger bg-danger-soft text-danger" : "bg-sunken",
      )}
    >
      <Paperclip aria-hidden className="size-3.5 shrink-0 text-muted" />
      <span id={id} className="min-w-0 wrap-anywhere font-medium">
        {file.filename}
      </span>
      {size !== null && <span className="shrink-0 text-muted">{formatBytes(size)}</span>}
      <button
        type="button"
        aria-label={t("common.remove")}
        aria-describedby={id}
        data-ignore-double-click
        onClick={onRemove}
        className="grid size-5 shrink-0 place-items-center rounded-sm text-muted hover:bg-pressed hover:text-ink"
      >
        <X aria-hidden className="size-3.5" />
      </button>
    </span>
  );
}
