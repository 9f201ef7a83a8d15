import { X } from "lucide-react";
import { useMemo } from "react";
import { isTrashOrSpam } from "../../common/records/accounts";
import { ActionButtons, AddedActionButtons, MoreActions } from "../actions/ActionButtons";
import type { ActionTarget } from "../actions/action";
import { ACTIONS } from "../actions/mailActions";
import { formatNumber } from "../format/numbers";
import { useT } from "../i18n/useT";
import { useStore } from "../store/store";
import { viewRole } from "../store/views";
import { classes } from "../ui/classes";
import { IconButton } from "../ui/IconButton";
import { useFocusListOnUnmount } from "../ui/useFocusListOnUnmount";

const TOOLS = [
  ACTIONS.deleteForever,
  ACTIONS.moveToInbox,
  ACTIONS.notSpam,
  ACTIONS.archive,
  ACTIONS.trash,
  ACTIONS.read,
  ACTIONS.unread,
  ACTIONS.snooze,
  ACTIONS.unsnooze,
];

/** The tools for the selected rows. The store's actions look up the selection themselves. */
export function SelectionBar() {
  const t = useT();
  useFocusListOnUnmount();
  const { clearSelection } = useStore.getState();
  const view = useStore((state) => state.view);
  const folders = useStore((state) => state.folders);
  const scopeAll = useStore((state) => state.scopeAll);
  const selectedIds = useStore((state) => state.selectedIds);
  const messages = useStore((state) => state.messages);
  const anyUnread = useMemo(() => {
    const selected = new Set(selectedIds);
    return messages.some((message) => !message.flags.seen && selected.has(message.id));
  }, [messages, selectedIds]);
  const target: ActionTarget = {
    role: viewRole(view, folders),
    isRead: !scopeAll && !anyUnread,
    isSnoozed: view.kind === "snoozed",
    isWholeView: scopeAll !== null,
  };
  const inTrashOrSpam = isTrashOrSpam(target.role);
  const n = formatNumber(scopeAll?.total ?? selectedIds.length);
  return (
    <div role="toolbar" className="@container flex min-w-0 flex-1 items-center">
      {/* Beside the labelled tools of Trash and Spam, a narrow list only has room for the number. Truncated, it would
          read as a different number. */}
      {inTrashOrSpam && <span className="mr-1 shrink-0 text-sm font-medium @md:hidden">{n}</span>}
      <span className={classes("mr-1 truncate text-sm font-medium", inTrashOrSpam && "@max-md:hidden")}>
        {t("list.selected", { n })}
      </span>
      <ActionButtons actions={TOOLS} target={target} />
      <MoreActions ids={selectedIds} />
      <AddedActionButtons place="selection" target={target} />
      <IconButton icon={X} label={t("list.clearSelection")} onClick={clearSelection} className="ml-auto" />
    </div>
  );
}
