import { normalizeSender } from "../../common/addresses";
import { buildRequest } from "../../common/calendar/writeICalendar";
import { ownAddresses, sendingIdentity } from "../../common/identities";
import { letterDate } from "../../common/letterDate";
import type { Account } from "../../common/records/accounts";
import type { ActionItems, InviteRequest } from "../../common/records/ai";
import type { Draft } from "../../common/records/drafts";
import type { EmailAddress, MessageSummary } from "../../common/records/messages";
import { linesToHtml } from "../../common/textToHtml";
import { newId } from "../../core/ids";
import { encryptionOf, inheritedSecureOptions } from "../../engine/accounts/identities";
import { newDraft } from "../../engine/letters/newDrafts";
import { quotableFor } from "../../engine/mail/content";
import { type AiContext, today } from "./aiContext";
import { AiError } from "./aiError";
import { requireAiAllowed } from "./allowed";
import { addressText, fetchBodies, unquotedText } from "./mailText";
import { parseActions } from "./prompts/answers";
import { oneLine } from "./prompts/mailData";

/** Extracts tasks, deadlines and meetings from one message, and turns a meeting into an invitation. */

const MEETING_MS = 60 * 60 * 1000;

export async function extractActions(ai: AiContext, messageId: string): Promise<ActionItems> {
  const message = ai.engineContext.message(messageId);
  requireAiAllowed(ai.store, "actions", message.accountId);
  await fetchBodies(ai.engineContext, [message]);
  const { date, subject } = message;
  const promptMessage = {
    from: addressText(message.from),
    date,
    subject,
    text: await unquotedText(ai.engineContext, message, { askedMessageId: messageId }),
  };
  const { text, provider } = await ai.ask({
    feature: "actions",
    input: { message: promptMessage, today: today() },
  });
  return { ...parseActions(text), provider };
}

/** A draft for the user to review and send. Invitees come from the message, never from a model's answer. */
export function createInvite(ai: AiContext, request: InviteRequest): Draft {
  const message = ai.engineContext.message(request.messageId);
  const account = ai.engineContext.account(message.accountId);
  const start = timeOf(request.start);
  if (!start) throw new AiError("invalid", "The meeting has no usable start time.");
  const wantedEnd = request.end ? timeOf(request.end) : null;
  const end = wantedEnd && wantedEnd > start ? wantedEnd : new Date(start.getTime() + MEETING_MS);

  const title = oneLine(request.title);
  const location = request.location && oneLine(request.location);
  const body = ai.store.getBody(message.id);
  const people = peopleIn(message, account, ai.store.listAccounts());
  // The title may come from decrypted text, so it is addressed only to people who may know that.
  const isForAll = !body || quotableFor(ai.engineContext, message, body, people, "") === body;
  const attendees = isForAll ? people : [];
  const lines = [
    title,
    letterDate(start, ai.engineContext.deps.desktop.locale),
    ...(location ? [location] : []),
  ];
  const text = `${lines.join("\n")}\n\nPlease accept or decline this invitation.`;
  const draft = newDraft(ai.engineContext, account.id);
  const security = body?.security;
  return {
    ...draft,
    secure: inheritedSecureOptions(account, draft.identityEmail, security),
    to: attendees,
    // The subject of an encrypted letter is readable in transit.
    subject: `Invitation: ${encryptionOf(security) ? oneLine(message.subject) : title}`,
    text,
    html: linesToHtml(text),
    inReplyTo: message.messageId,
    references: message.messageId ? [message.messageId] : [],
    threadId: message.threadId,
    tracking: { pixel: false, links: false, mdn: false },
    icalEvent: {
      method: "REQUEST",
      filename: "invite.ics",
      letterLines: lines.slice(1),
      content: buildRequest({
        uid: `${newId()}@nuvelomail`,
        summary: title,
        start,
        end,
        organizer: organizerOf(account),
        attendees,
        location: location || undefined,
        description: `Created from the email "${oneLine(message.subject)}"`,
      }),
    },
  };
}

/** A date without a time is in the user's time zone, not UTC. */
function timeOf(text: string): Date | null {
  const time = new Date(/^\d{4}-\d{2}-\d{2}$/.test(text.trim()) ? `${text.trim()}T00:00` : text);
  return Number.isNaN(time.getTime()) ? null : time;
}

function peopleIn({ from, to, cc }: MessageSummary, account: Account, accounts: Account[]): EmailAddress[] {
  const people = [...(from ? [from] : []), ...to, ...cc].filter((person) => {
    // A colleague may share the account that the mail came from.
    const own = ownAddresses(person === from ? [account] : accounts);
    return !own.has(normalizeSender(person.email));
  });
  return [...new Map(people.map((person) => [person.email.toLowerCase(), person])).values()];
}

function organizerOf(account: Account): EmailAddress {
  const identity = sendingIdentity(account);
  return { name: identity?.name || account.displayName, email: identity?.email ?? account.email };
}
