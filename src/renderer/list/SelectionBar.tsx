import {
  AlarmClock,
  AlarmClockOff,
  Archive,
  Ellipsis,
  type LucideIcon,
  Mail,
  MailOpen,
  Trash2,
  X,
} from "lucide-react";
import { type MouseEvent, type ReactNode, useMemo } from "react";
import { formatNumber } from "../format/numbers";
import { useT } from "../i18n/useT";
import { folderTools } from "../store/folderTools";
import { useStore } from "../store/store";
import { viewRole } from "../store/views";
import { Button } from "../ui/Button";
import { IconButton } from "../ui/IconButton";

function BarText({ onClick, children }: { onClick: () => void; children: ReactNode }) {
  return (
    <Button look="quiet" size="sm" onClick={onClick}>
      {children}
    </Button>
  );
}

function BarButton({
  title,
  icon,
  onClick,
}: {
  title: string;
  icon: LucideIcon;
  onClick: (event: MouseEvent<HTMLButtonElement>) => void;
}) {
  return <IconButton icon={icon} label={title} onClick={onClick} />;
}

/** What can be done with the selected rows. The store's actions find the selection by themselves. */
export function SelectionBar() {
  const t = useT();
  const { act, openSnooze, unsnooze, openMenu, clearSelection } = useStore.getState();
  const view = useStore((state) => state.view);
  const folders = useStore((state) => state.folders);
  const scopeAll = useStore((state) => state.scopeAll);
  const selectedIds = useStore((state) => state.selectedIds);
  const messages = useStore((state) => state.messages);
  const anyUnread = useMemo(() => {
    const selected = new Set(selectedIds);
    return messages.some((message) => !message.flags.seen && selected.has(message.id));
  }, [messages, selectedIds]);
  const tools: readonly string[] = folderTools(viewRole(view, folders));
  const snoozed = view.kind === "snoozed";
  return (
    <div role="toolbar" className="flex min-w-0 flex-1 items-center">
      <span className="mr-1 truncate text-sm font-medium">
        {t("list.selected", { n: formatNumber(scopeAll?.total ?? selectedIds.length) })}
      </span>
      {tools.includes("deleteForever") && (
        <BarText onClick={() => act("deleteForever")}>{t("tool.deleteForever")}</BarText>
      )}
      {tools.includes("moveToInbox") && (
        <BarText onClick={() => act("inbox")}>{t("tool.moveToInbox")}</BarText>
      )}
      {tools.includes("notSpam") && <BarText onClick={() => act("notSpam")}>{t("tool.notSpam")}</BarText>}
      {tools.includes("archive") && (
        <BarButton title={t("tool.archive")} icon={Archive} onClick={() => act("archive")} />
      )}
      {tools.includes("delete") && (
        <BarButton title={t("tool.delete")} icon={Trash2} onClick={() => act("trash")} />
      )}
      {scopeAll || anyUnread ? (
        <BarButton title={t("list.markRead")} icon={MailOpen} onClick={() => act("read")} />
      ) : (
        <BarButton title={t("list.markUnread")} icon={Mail} onClick={() => act("unread")} />
      )}
      {tools.includes("snooze") && !scopeAll && (
        <BarButton
          title={t(snoozed ? "tool.unsnooze" : "tool.snooze")}
          icon={snoozed ? AlarmClockOff : AlarmClock}
          onClick={() => (snoozed ? unsnooze() : openSnooze())}
        />
      )}
      <BarButton
        title={t("list.more")}
        icon={Ellipsis}
        onClick={(event) => {
          const { left, bottom } = event.currentTarget.getBoundingClientRect();
          openMenu({ ids: selectedIds, x: left, y: bottom + 4 });
        }}
      />
      <IconButton icon={X} label={t("list.clearSelection")} onClick={clearSelection} className="ml-auto" />
    </div>
  );
}
