import { useEffect, useState } from "react";
import { eventKey } from "../../common/calendar/parseICalendar";
import type { CalendarEvent, InviteResponse, InviteResponseInput } from "../../common/records/calendar";
import type { Attachment, MessageSummary } from "../../common/records/messages";
import { displayAddress } from "../format/addresses";
import { useT } from "../i18n/useT";
import { useStore } from "../store/store";
import { showFailure } from "../toasts/showFailure";
import { partstatText } from "./attendance";

export type InviteAnswer = InviteResponseInput["partstat"];

/** The answers being sent, by meeting. The user may leave the mail and reopen it in the meantime. */
const answersBeingSent = new Map<string, { partstat: InviteAnswer; sent: Promise<unknown> }>();

/** Whether the answer is to the meeting as it is now. */
export const isAnswerCurrent = (response: InviteResponse, event: CalendarEvent): boolean =>
  response.sequence >= event.sequence;

/** The user's answer to an invitation: the latest one, the one being sent, and a function that sends another. */
export function useInviteAnswer(message: MessageSummary, attachment: Attachment, event: CalendarEvent) {
  const t = useT();
  const { accountId, id: messageId } = message;
  const [response, setResponse] = useState<InviteResponse | null>(null);
  const [sending, setSending] = useState<InviteAnswer | null>(null);

  const key = eventKey(event);
  const meetingKey = `${accountId} ${key}`;

  useEffect(() => {
    let current = true;
    const answerBeingSent = answersBeingSent.get(meetingKey);
    const show = async () => {
      const latest = await mail.calendar.response(accountId, key).catch(() => null);
      if (current) setResponse(latest);
    };
    const showAfterAnswering = async () => {
      if (answerBeingSent) {
        setSending(answerBeingSent.partstat);
        await answerBeingSent.sent.catch(() => {});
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
  }, [accountId, key, meetingKey]);

  const respond = async (partstat: InviteAnswer) => {
    // The organizer has this answer already.
    if (response?.partstat === partstat && isAnswerCurrent(response, event)) return;
    setSending(partstat);
    try {
      const request = { messageId, attachmentId: attachment.id, uid: event.uid, partstat };
      const responding = mail.calendar.respond(request);
      answersBeingSent.set(meetingKey, { partstat, sent: responding });
      const outcome = await responding;
      setResponse(outcome.response);
      // The user has already been told why it wasn't sent.
      if (!outcome.response) return;
      useStore.getState().showToast(
        t(outcome.undoUntil ? "invite.replyQueued" : "invite.replySent", {
          status: partstatText(partstat, t),
          to: event.organizer ? displayAddress(event.organizer) : "",
        }),
      );
    } catch (error) {
      showFailure(error);
    } finally {
      answersBeingSent.delete(meetingKey);
      setSending(null);
    }
  };
  return { response, sending, respond };
}
