import { ArrowRightLeft } from "lucide-react";
import { useT } from "../i18n/useT";
import { useStore } from "../store/store";
import { tabKey } from "../store/tabs";
import { folderLabel } from "../store/views";
import { showFailure } from "../toasts/showFailure";
import { Button } from "../ui/Button";

/** Says where the open message went after it left the list, and offers to move it back. */
export function MovedNote({ id, accountId }: { id: string; accountId: string }) {
  const t = useT();
  // The open message's row is kept in the list after the message has left the view.
  const move = useStore(({ keptOpenMessage }) => (keptOpenMessage?.id === id ? keptOpenMessage.move : null));
  const folders = useStore((state) => state.folders[accountId]);
  if (!move || move.kind === "other") return null;

  const { moveToTab, dropOutdatedUndo, loadMessages } = useStore.getState();
  const moveBack = async (folderId: string) => {
    await mail.messages.move([id], folderId);
    useStore.setState({ keptOpenMessage: null });
    dropOutdatedUndo();
    await loadMessages();
  };
  const [text, buttonText, onClick] =
    move.kind === "tab"
      ? [
          t("moved.inTab", { tab: t(tabKey(move.to)) }),
          t("moved.moveTo", { tab: t(tabKey(move.from)) }),
          () => moveToTab(move.from, [id]),
        ]
      : [
          t("moved.inFolder", {
            folder: folderLabel(folders?.find((folder) => folder.id === move.folderId)),
          }),
          t("moved.moveBack"),
          () => void moveBack(move.from).catch(showFailure),
        ];
  return (
    <div className="flex shrink-0 items-center gap-2 border-b bg-accent-soft px-5 py-1 text-sm">
      <ArrowRightLeft aria-hidden className="size-4 text-accent" />
      <span>{text}</span>
      <span aria-hidden>·</span>
      <Button variant="quiet" size="sm" onClick={onClick} className="-ml-2.5">
        {buttonText}
      </Button>
    </div>
  );
}
