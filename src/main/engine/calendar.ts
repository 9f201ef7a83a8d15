import type { Handlers } from "../../bridge/contract";
import { parseICalendar } from "../../common/calendar/parseICalendar";
import { buildReply, replyBodyText, replySubject } from "../../common/calendar/writeICalendar";
import { escapeHtml } from "../../common/escapeHtml";
import type { InviteAnswer } from "../../common/records/calendar";
import { nowIso } from "../../core/ids";
import { applyFlags } from "./changeMail";
import { attachmentsGroup } from "./content";
import type { EngineContext } from "./context";
import { identityOf, sendingIdentity } from "./identities";
import { newDraft } from "./newDrafts";
import type { Sending } from "./sending";

export function calendarGroup(context: EngineContext, sending: Sending) {
  return {
    respond: (answer) => respond(context, sending, answer),
    response: (accountId, uid) => context.store.getInviteResponse(accountId, uid),
  } satisfies Handlers["calendar"];
}

/** Tells the organizer of a meeting whether the person comes, by an ordinary mail, and remembers the answer. */
async function respond(
  context: EngineContext,
  sending: Sending,
  { messageId, attachmentId, uid, partstat }: InviteAnswer,
) {
  const { store } = context;
  const message = store.getMessage(messageId);
  if (!message) throw new Error("Message not found");
  const account = store.getAccount(message.accountId);
  if (!account) throw new Error("Account not found");
  const file = await attachmentsGroup(context).readBytes(attachmentId);
  if (file?.attachment.messageId !== messageId) throw new Error("The invite attachment is not available.");

  const { events } = parseICalendar(file.bytes.toString("utf8"));
  const event = events.find((found) => found.uid === uid) ?? events[0];
  if (!event) throw new Error("No event found in this invite.");
  if (!event.organizer?.email) throw new Error("This invite has no organizer to reply to.");

  const invited = event.attendees.find(({ email }) => identityOf(account, email));
  const identity = sendingIdentity(account, invited?.email);
  const attendee = {
    email: identity?.email ?? account.email,
    name: invited?.name || identity?.name || account.displayName,
  };
  const text = replyBodyText(partstat, event, attendee);
  const { undoUntil } = await sending.send({
    ...newDraft(context, account.id, attendee.email),
    to: [event.organizer],
    subject: replySubject(partstat, event.summary),
    text,
    html: `<p>${escapeHtml(text)}</p>`,
    inReplyTo: message.messageId,
    references: message.messageId ? [message.messageId] : [],
    threadId: message.threadId,
    tracking: { pixel: false, links: false, mdn: false },
    icalEvent: { method: "REPLY", content: buildReply({ event, attendee, partstat }) },
  });

  const response = {
    accountId: account.id,
    uid: event.uid,
    partstat,
    sequence: event.sequence,
    respondedAt: nowIso(),
  };
  store.setInviteResponse(response);
  if (!message.flags.answered) applyFlags(context, [message], { answered: true });
  return { undoUntil, response };
}
