import { AlarmClock, Eye, type LucideIcon, MailCheck, Reply, Send, X } from "lucide-react";
import type { MessageKey } from "../../../common/i18n/english";
import type { FollowUp } from "../../../common/records/ai";
import type { ReadStatus } from "../../../common/records/tracking";
import { useMinuteRerender } from "../../format/clock";
import { relativeTime } from "../../format/dates";
import { useT } from "../../i18n/useT";
import { useStore } from "../../store/store";
import { TICK_COLOR } from "../../tracking/summaries";
import { Button } from "../../ui/Button";
import { IconButton } from "../../ui/IconButton";
import { openInList } from "../shared/openInList";

const STATUS_ICONS: Record<ReadStatus, LucideIcon> = {
  read: MailCheck,
  opened: Eye,
  possibly_auto: Eye,
  delivered: Send,
};

interface FollowUpCardProps {
  card: FollowUp;
  onHide: (how: "snooze" | "dismiss") => void;
}

export function FollowUpCard({ card, onHide }: FollowUpCardProps) {
  const t = useT();
  useMinuteRerender();
  const { messageId, subject, to, sentAt, signal, reason, opens, daysSince } = card;
  const title = subject || t("common.noSubject");
  /** Every card has the same buttons, so their labels include the title. */
  const named = (label: MessageKey) => `${t(label)}: ${title}`;
  const StatusIcon = STATUS_ICONS[signal];
  const wasOpened = signal === "read" || signal === "opened";
  const writeFollowUp = () => {
    const { showToast, composeReply } = useStore.getState();
    // The core addresses the reply to the original recipients.
    if (messageId) void composeReply(messageId, "reply");
    else showToast(t("ai.followUpNoCopy"));
  };
  return (
    <li className="flex flex-wrap items-center gap-x-4 gap-y-2 rounded-xl border px-4 py-3 text-sm">
      <div className="min-w-60 flex-1">
        <button
          type="button"
          onClick={() => messageId && openInList({ kind: "role", role: "sent" }, messageId)}
          className="block max-w-full truncate font-semibold hover:underline"
        >
          {title}
        </button>
        <p className="line-clamp-2 text-xs text-muted">
          {t("ai.followUpTo", { to, when: relativeTime(sentAt) })}
        </p>
        <p className="flex items-center gap-1.5 pt-1">
          <StatusIcon
            aria-hidden
            className="size-4 shrink-0 text-muted"
            style={wasOpened ? { color: TICK_COLOR[signal] } : undefined}
          />
          {t(`ai.followUp.${reason}`, { n: opens, days: daysSince })}
        </p>
      </div>
      <div className="flex items-center gap-1">
        <Button size="sm" icon={Reply} aria-label={named("ai.followUpReply")} onClick={writeFollowUp}>
          {t("ai.followUpReply")}
        </Button>
        <IconButton
          icon={AlarmClock}
          label={t("ai.followUpSnooze")}
          aria-label={named("ai.followUpSnooze")}
          onClick={() => onHide("snooze")}
        />
        <IconButton
          icon={X}
          label={t("ai.followUpDismiss")}
          aria-label={named("ai.followUpDismiss")}
          onClick={() => onHide("dismiss")}
        />
      </div>
    </li>
  );
}
