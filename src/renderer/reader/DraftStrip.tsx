import { draftIdFromMessageId } from "../../common/draftCopies";
import type { MessageSummary } from "../../common/records/messages";
import { useT } from "../i18n/useT";
import { useStore } from "../store/store";
import { Button } from "../ui/Button";
import { Chip } from "../ui/Chip";

/** Goes on with a draft, or throws it away. */
export function DraftStrip({ message, onDiscarded }: { message: MessageSummary; onDiscarded: () => void }) {
  const t = useT();
  const { editDraft, closeCompose, showToast } = useStore.getState();
  const discard = async () => {
    const draftId = draftIdFromMessageId(message.messageId);
    if (draftId) closeCompose(draftId);
    await mail.compose.discardMessage(message.id);
    showToast(t("compose.draftDiscarded"));
    onDiscarded();
  };
  return (
    <div className="flex items-center gap-2 border-t bg-sunken px-5 py-1.5 text-sm">
      <Chip tone="bg-accent-soft text-accent">{t("reading.draft")}</Chip>
      <span className="min-w-0 flex-1 truncate text-muted">{t("reading.draftHint")}</span>
      <Button size="sm" onClick={() => editDraft(message.id)}>
        {t("reading.editDraft")}
      </Button>
      <Button look="quiet" size="sm" className="text-danger" onClick={discard}>
        {t("reading.discardDraft")}
      </Button>
    </div>
  );
}
