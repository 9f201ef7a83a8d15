import {
  AlarmClock,
  AlarmClockOff,
  Archive,
  ArrowLeft,
  Ellipsis,
  Forward,
  Mail,
  OctagonAlert,
  Reply,
  ReplyAll,
  Star,
  Trash2,
} from "lucide-react";
import type { MessageSummary } from "../../common/records/messages";
import { useT } from "../i18n/useT";
import { folderTools } from "../store/folderTools";
import { useStore } from "../store/store";
import { messageRole } from "../store/views";
import { Button } from "../ui/Button";
import { classes } from "../ui/classes";
import { IconButton } from "../ui/IconButton";

/** The actions on the open message. Those without ids of their own work on the selected rows when there are any. */
export function ReaderToolbar({ active }: { active: MessageSummary }) {
  const t = useT();
  const { composeAnswer, act, setActive, openSnooze, unsnooze, openMenu } = useStore.getState();
  const alone = useStore((state) => state.settings?.readingPane === "off");
  const role = useStore(({ folders }) => messageRole(active, folders));
  const { seen, flagged } = active.flags;
  const ids = [active.id];
  const tools: readonly string[] = folderTools(role);
  return (
    <div role="toolbar" className="flex h-12 shrink-0 items-center gap-0.5 border-b px-5">
      <IconButton
        icon={ArrowLeft}
        label={t("tool.back")}
        onClick={() => setActive(null)}
        className={classes("mr-1", !alone && "lg:hidden")}
      />
      <IconButton
        data-once
        icon={Reply}
        label={t("tool.reply")}
        onClick={() => composeAnswer(active.id, "reply")}
      />
      <IconButton
        data-once
        icon={ReplyAll}
        label={t("tool.replyAll")}
        onClick={() => composeAnswer(active.id, "replyAll")}
      />
      <IconButton
        data-once
        icon={Forward}
        label={t("tool.forward")}
        onClick={() => composeAnswer(active.id, "forward")}
      />
      <span aria-hidden className="mx-1.5 h-5 border-l" />
      {tools.includes("deleteForever") && (
        <Button look="quiet" size="sm" onClick={() => act("deleteForever", ids)}>
          {t("tool.deleteForever")}
        </Button>
      )}
      {tools.includes("moveToInbox") && (
        <Button look="quiet" size="sm" onClick={() => act("inbox", ids)}>
          {t("tool.moveToInbox")}
        </Button>
      )}
      {tools.includes("notSpam") && (
        <Button look="quiet" size="sm" onClick={() => act("notSpam", ids)}>
          {t("tool.notSpam")}
        </Button>
      )}
      {tools.includes("archive") && (
        <IconButton icon={Archive} label={t("tool.archive")} onClick={() => act("archive")} />
      )}
      {tools.includes("snooze") &&
        (active.snoozedUntil ? (
          <IconButton icon={AlarmClockOff} label={t("tool.unsnooze")} onClick={() => unsnooze(ids)} />
        ) : (
          <IconButton icon={AlarmClock} label={t("tool.snooze")} onClick={() => openSnooze(ids)} />
        ))}
      {tools.includes("delete") && (
        <IconButton icon={Trash2} label={t("tool.delete")} onClick={() => act("trash")} />
      )}
      {tools.includes("spam") && (
        <IconButton icon={OctagonAlert} label={t("tool.spam")} onClick={() => act("spam")} />
      )}
      <IconButton
        icon={Star}
        label={t("tool.star")}
        aria-pressed={flagged}
        iconClass={flagged ? "fill-current text-star" : ""}
        onClick={() => act(flagged ? "unstar" : "star")}
      />
      <IconButton icon={Mail} label={t("tool.markUnread")} onClick={() => act(seen ? "unread" : "read")} />
      <IconButton
        icon={Ellipsis}
        label={t("list.more")}
        onClick={(event) => {
          const { left, bottom } = event.currentTarget.getBoundingClientRect();
          openMenu({ ids, x: left, y: bottom + 4 });
        }}
      />
    </div>
  );
}
