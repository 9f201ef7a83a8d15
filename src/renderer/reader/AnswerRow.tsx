import { Check, CircleHelp, type LucideIcon, X } from "lucide-react";
import { useEffect, useState } from "react";
import { answerKey } from "../../common/calendar/parseICalendar";
import type { CalendarEvent, InviteAnswer, InviteResponse } from "../../common/records/calendar";
import type { Attachment, MessageSummary } from "../../common/records/messages";
import { formatDate } from "../format/dates";
import { useT } from "../i18n/useT";
import { useAccount } from "../people/usePeople";
import { useStore } from "../store/store";
import { tellFailure } from "../toasts/tellFailure";
import { Button } from "../ui/Button";
import { Spinner } from "../ui/Spinner";
import { answeredText, partstatText, useOwnIdentities } from "./attendance";

type Answer = InviteAnswer["partstat"];

const ANSWERS: { answer: Answer; key: "accept" | "tentative" | "decline"; icon: LucideIcon; on: string }[] = [
  { answer: "ACCEPTED", key: "accept", icon: Check, on: "bg-success!" },
  { answer: "TENTATIVE", key: "tentative", icon: CircleHelp, on: "bg-caution!" },
  { answer: "DECLINED", key: "decline", icon: X, on: "bg-danger!" },
];

/** The answers being sent, by meeting. The user may leave the mail and reopen it in the meantime. */
const underWay = new Map<string, { partstat: Answer; sent: Promise<unknown> }>();

export function AnswerRow({
  message,
  attachment,
  event,
}: {
  message: MessageSummary;
  attachment: Attachment;
  event: CalendarEvent;
}) {
  const t = useT();
  const { accountId, id: messageId } = message;
  const [response, setResponse] = useState<InviteResponse | null>(null);
  const [sending, setSending] = useState<Answer | null>(null);

  const key = answerKey(event);
  const meeting = `${accountId} ${key}`;

  useEffect(() => {
    let current = true;
    const answering = underWay.get(meeting);
    const show = async () => {
      const latest = await mail.calendar.response(accountId, key).catch(() => null);
      if (current) setResponse(latest);
    };
    const showAfterAnswering = async () => {
      if (answering) {
        setSending(answering.partstat);
        await answering.sent.catch(() => {});
        if (current) setSending(null);
      }
      await show();
    };
    void showAfterAnswering();
    // The letter with the answer may be undone by the user, or refused by the server.
    const stop = mail.on("messages:changed", (changed) => {
      if (changed.accountId === accountId) void show();
    });
    return () => {
      current = false;
      stop();
    };
  }, [accountId, key, meeting]);

  const respond = async (partstat: Answer) => {
    setSending(partstat);
    try {
      const request = { messageId, attachmentId: attachment.id, uid: event.uid, partstat };
      const answered = mail.calendar.respond(request);
      underWay.set(meeting, { partstat, sent: answered });
      const sent = await answered;
      setResponse(sent.response);
      // The user has already been told why it wasn't sent.
      if (!sent.response) return;
      useStore.getState().showToast(
        t(sent.undoUntil ? "invite.replyQueued" : "invite.replySent", {
          status: partstatText(partstat, t),
          to: event.organizer?.name || event.organizer?.email || "",
        }),
      );
    } catch (error) {
      tellFailure(error);
    } finally {
      underWay.delete(meeting);
      setSending(null);
    }
  };
  return (
    <div className="flex flex-wrap items-center gap-2 border-t pt-3">
      {ANSWERS.map(({ answer, key, icon: Icon, on }) => {
        const active = response?.partstat === answer;
        return (
          <Button
            key={answer}
            size="sm"
            aria-pressed={active}
            disabled={sending !== null}
            onClick={() => respond(answer)}
            className={active ? `${on} border-transparent text-white! dark:text-black!` : ""}
          >
            {sending === answer ? <Spinner /> : <Icon aria-hidden className="size-4" />}
            {t(`invite.${key}`)}
          </Button>
        );
      })}
      <AnswerStatus accountId={accountId} event={event} response={response} />
    </div>
  );
}

function AnswerStatus({
  accountId,
  event,
  response,
}: {
  accountId: string;
  event: CalendarEvent;
  response: InviteResponse | null;
}) {
  const t = useT();
  const own = useOwnIdentities(accountId);
  const account = useAccount(accountId);
  const guest = event.attendees.find(({ email }) => own.has(email));
  let text: string;
  if (response) {
    const date = formatDate(new Date(response.respondedAt), { dateStyle: "medium" });
    text = t("invite.youResponded", { status: answeredText(response.partstat, t), date });
    if (response.sequence < event.sequence) text += t("invite.stale");
  } else if (guest && guest.partstat !== "NEEDS-ACTION" && guest.partstat !== "UNKNOWN") {
    text = t("invite.organizerHasYou", { status: partstatText(guest.partstat, t).toLowerCase() });
  } else if (guest) {
    text = t("invite.replyToOrganizerOnly");
  } else {
    text = t("invite.replyingAs", { email: account?.email ?? t("invite.you") });
  }
  return <span className="min-w-40 flex-1 text-xs text-pretty text-muted">{text}</span>;
}
