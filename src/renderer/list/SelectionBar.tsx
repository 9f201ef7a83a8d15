import { X } from "lucide-react";
import { useMemo } from "react";
import type { Target } from "../actions/action";
import { ACTIONS } from "../actions/mailActions";
import { AddedTools, MoreActions, Tools } from "../actions/Tools";
import { formatNumber } from "../format/numbers";
import { useT } from "../i18n/useT";
import { useStore } from "../store/store";
import { viewRole } from "../store/views";
import { IconButton } from "../ui/IconButton";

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

/** What can be done with the selected rows. The store's actions find the selection by themselves. */
export function SelectionBar() {
  const t = useT();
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
  const on: Target = {
    role: viewRole(view, folders),
    read: !scopeAll && !anyUnread,
    snoozed: view.kind === "snoozed",
    whole: scopeAll !== null,
  };
  return (
    <div role="toolbar" className="flex min-w-0 flex-1 items-center">
      <span className="mr-1 truncate text-sm font-medium">
        {t("list.selected", { n: formatNumber(scopeAll?.total ?? selectedIds.length) })}
      </span>
      <Tools actions={TOOLS} on={on} />
      <MoreActions ids={selectedIds} />
      <AddedTools place="selection" on={on} />
      <IconButton icon={X} label={t("list.clearSelection")} onClick={clearSelection} className="ml-auto" />
    </div>
  );
}
