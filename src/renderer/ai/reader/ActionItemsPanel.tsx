import { CalendarPlus, Copy, X } from "lucide-react";
import type { ReactNode } from "react";
import type { ActionItems } from "../../../common/records/ai";
import { fullDate } from "../../format/dates";
import { t } from "../../i18n/t";
import { useT } from "../../i18n/useT";
import { useStore } from "../../store/store";
import { showFailure } from "../../toasts/showFailure";
import { Button } from "../../ui/Button";
import { IconButton } from "../../ui/IconButton";
import { Spinner } from "../../ui/Spinner";
import { AiBadge } from "../shared/AiMarks";
import { showAiFailure } from "../shared/showAiFailure";

type Meeting = ActionItems["meetings"][number];

interface ActionsPanelProps {
  messageId: string;
  /** Null while they are being extracted. */
  items: ActionItems | null;
  onClose: () => void;
}

/** The format in which models write a date and time; anything else is shown unchanged. */
const LOCAL_TIME = /^\d{4}-\d\d-\d\dT\d\d:\d\d/;

const meetingTime = (start: string) =>
  LOCAL_TIME.test(start) && !Number.isNaN(Date.parse(start)) ? fullDate(start) : start;

/** Opens an invitation to a meeting that a message mentions, for the user to review and send. */
async function openInvitation(messageId: string, { title, start, end, location }: Meeting): Promise<void> {
  const { openCompose, showToast } = useStore.getState();
  if (!start) return showToast(t("ai.noStartTime"));
  try {
    const meeting = { messageId, title, start, ...(end && { end }), ...(location && { location }) };
    openCompose(await mail.ai.createInvite(meeting));
    showToast(t("ai.inviteDrafted"));
  } catch (error) {
    showAiFailure(error);
  }
}

/** The action items of a message. Each can be copied, and a meeting can become an invitation. */
export function ActionItemsPanel({ messageId, items, onClose }: ActionsPanelProps) {
  const t = useT();
  return (
    <section
      aria-label={t("ai.actionsTitle")}
      className="mx-2 my-1.5 rounded-lg bg-sunken py-1.5 pr-1.5 pl-3 text-sm"
    >
      <header className="flex items-center gap-2">
        <AiBadge />
        <h3 className="min-w-0 flex-1 truncate font-semibold">{t("ai.actionsTitle")}</h3>
        <IconButton icon={X} size="sm" label={t("wizard.close")} onClick={onClose} />
      </header>
      {/* A fixed height keeps the message below from moving when the answer arrives. */}
      <div aria-live="polite" className="h-28 overflow-y-auto">
        {items ? <Items messageId={messageId} items={items} /> : <Spinner className="mt-2" />}
      </div>
    </section>
  );
}

function Items({ messageId, items }: { messageId: string; items: ActionItems }) {
  const t = useT();
  const { tasks, meetings, deadlines } = items;
  const isEmpty = tasks.length + meetings.length + deadlines.length === 0;
  return (
    <>
      {isEmpty && <p className="py-1">{t("ai.noActions")}</p>}
      <ul>
        {tasks.map(({ title, due }) => (
          <Row
            key={`task ${title} ${due}`}
            kind={t("ai.task")}
            shownText={title + (due ? ` — ${due}` : "")}
            copiedText={title + (due ? ` (${due})` : "")}
          />
        ))}
        {meetings.map((meeting) => {
          const { title, start, location } = meeting;
          return (
            <Row
              key={`meeting ${title} ${start}`}
              kind={t("ai.meeting")}
              shownText={
                title + (start ? ` — ${meetingTime(start)}` : "") + (location ? ` @ ${location}` : "")
              }
              copiedText={`${title} ${start ?? ""} ${location ?? ""}`.trim()}
            >
              <Button
                variant="quiet"
                size="sm"
                icon={CalendarPlus}
                aria-label={`${t("ai.createInvite")}: ${title}`}
                data-ignore-double-click
                onClick={() => void openInvitation(messageId, meeting)}
              >
                {t("ai.createInvite")}
              </Button>
            </Row>
          );
        })}
        {deadlines.map(({ what, when }) => (
          <Row key={`deadline ${what} ${when}`} kind={t("ai.deadline")} shownText={`${what} — ${when}`} />
        ))}
      </ul>
      <p className="pt-1 text-xs text-muted">{t("ai.mayBeWrong")}</p>
    </>
  );
}

interface RowProps {
  kind: string;
  shownText: string;
  copiedText?: string;
  children?: ReactNode;
}

function Row({ kind, shownText, copiedText = shownText, children }: RowProps) {
  const t = useT();
  const copy = () =>
    navigator.clipboard
      .writeText(copiedText)
      .then(() => useStore.getState().showToast(t("ai.copied")), showFailure);
  return (
    <li className="flex min-h-7 flex-wrap items-center gap-x-2">
      <span className="w-20 shrink-0 text-xs text-muted">{kind}</span>
      {/* If the text would get too narrow, the buttons move to the next line. */}
      <span dir="auto" className="selectable min-w-0 flex-[1_1_9rem] text-left wrap-anywhere">
        {shownText}
      </span>
      <span className="ml-auto flex items-center">
        {children}
        <IconButton
          icon={Copy}
          size="sm"
          label={t("ai.copy")}
          aria-label={`${t("ai.copy")}: ${shownText}`}
          onClick={copy}
        />
      </span>
    </li>
  );
}
