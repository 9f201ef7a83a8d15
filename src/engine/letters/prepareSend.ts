import { readdressInvite } from "../../common/calendar/writeICalendar";
import type { DraftPictures } from "../../common/draftPictures";
import type { Account } from "../../common/records/accounts";
import type { Draft } from "../../common/records/drafts";
import type { SendEnvelope } from "../../common/records/outbox";
import type { TrackedMessage, TrackedRecipient } from "../../common/records/tracking";
import { injectTracking, stripTracking } from "../../common/tracking/marks";
import { chunk } from "../../core/bulk/bulkOps";
import { withAsciiDomain } from "../../core/domains";
import { newId, newMessageId, newTrackingToken, nowIso } from "../../core/ids";
import { type BuildRawOptions, buildRaw } from "../../core/mime/build";
import { nextTurn } from "../../core/turns";

interface PreparedPart {
  /** The complete MIME message. */
  raw: Uint8Array;
  envelope: SendEnvelope;
}

export interface PreparedSend {
  parts: PreparedPart[];
  /** The message to file in Sent; null if the only part is filed as it is. */
  sentRaw: Uint8Array | null;
  /** The same on every part and on the copy in Sent, so that the program can recognise its own mail. */
  sendId: string;
  /** Without angle brackets. */
  messageId: string;
  tracked: TrackedMessage | null;
}

interface SendSettings {
  trackingServiceUrl: string;
  /** Whether read tracking is available. Otherwise its pixels and links lead nowhere, and receipts are not recorded. */
  canTrack: boolean;
  fromName: string;
  /** The pictures that the draft's text refers to instead of embedding them. */
  pictures?: DraftPictures;
  readEncryptedFile?: BuildRawOptions["readEncryptedFile"];
}

const DISCLOSURE_HTML =
  '<p style="font-size:11px;color:#888;margin-top:12px">This email may contain a read-tracking image.</p>';

/**
 * Builds the outgoing messages for a draft: one for everybody, or one per recipient when recipients are tracked
 * individually. Nothing is stored or queued here.
 */
export async function prepareSend(
  draft: Draft,
  account: Account,
  { trackingServiceUrl, canTrack, fromName, pictures, readEncryptedFile }: SendSettings,
): Promise<PreparedSend> {
  const { pixel, links, mdn } = draft.tracking;
  const { enabled, disclosure } = account.tracking;
  const mayTrack = canTrack && enabled;
  const isTracked = mayTrack && (pixel || links);
  const plainHtml = stripTracking(draft.html, trackingServiceUrl);
  const html = isTracked && disclosure ? plainHtml + DISCLOSURE_HTML : plainHtml;

  const bracketedId = newMessageId(withAsciiDomain(draft.identityEmail).split("@")[1]);
  const messageId = bracketedId.slice(1, -1);
  const sendId = newId().replaceAll("-", "");
  const requestMdn = mayTrack && mdn;
  const letter = withCurrentGuests(draft, fromName);
  const build = async (options: Pick<BuildRawOptions, "htmlOverride" | "keepBcc">) => {
    // Mail with many pictures is slow to build, so let the event loop run in between.
    await nextTurn();
    return buildRaw(letter, {
      messageId: bracketedId,
      fromName,
      requestMdn,
      sendId,
      pictures,
      readEncryptedFile,
      ...options,
    });
  };
  const envelope = (to: string[]): SendEnvelope => ({ from: draft.identityEmail, to, messageId });

  const sentRaw =
    isTracked || draft.bcc.length > 0 ? await build({ htmlOverride: html, keepBcc: true }) : null;
  if (!isTracked) {
    const raw = await build({ htmlOverride: html });
    const parts = recipientGroups(draft).map((to) => ({ raw, envelope: envelope(to) }));
    return { parts, sentRaw, sendId, messageId, tracked: null };
  }

  const recipients = recipientsOf(draft).map(newTrackedRecipient);
  const parts: PreparedPart[] = [];
  for (const { email, token } of recipients) {
    const marks = { serviceBase: trackingServiceUrl, token, pixel, links };
    const raw = await build({ htmlOverride: injectTracking(html, marks) });
    parts.push({ raw, envelope: envelope([email]) });
  }
  const tracked: TrackedMessage = {
    id: newId(),
    accountId: account.id,
    messageId,
    subject: draft.subject,
    sentAt: nowIso(),
    recipients,
    pixel,
    links,
    mdn: requestMdn,
  };
  return { parts, sentRaw, sendId, messageId, tracked };
}

/**
 * Updates the invitation's guests to match the recipients added or removed while writing. If the letter now names another
 * time or place, it goes without the calendar part, which would still say the old one.
 */
function withCurrentGuests(draft: Draft, name: string): Draft {
  const { icalEvent, to, cc, identityEmail: email } = draft;
  if (icalEvent?.method !== "REQUEST") return draft;
  const isOutdated = icalEvent.letterLines?.some((line) => {
    const at = draft.text.indexOf(line);
    // "14.1.2027" contains "4.1.2027".
    return at < 0 || /\d/.test(draft.text.charAt(at - 1));
  });
  if (isOutdated) return { ...draft, icalEvent: undefined };
  const content = readdressInvite(icalEvent.content, { name, email }, [...to, ...cc]);
  return { ...draft, icalEvent: { ...icalEvent, content } };
}

/** Every address once, To before Cc before Bcc. */
export function recipientsOf({ to, cc, bcc }: Pick<Draft, "to" | "cc" | "bcc">): string[] {
  const addresses = [...to, ...cc, ...bcc].map(({ email }) => email.trim().toLowerCase());
  return [...new Set(addresses)].filter(Boolean);
}

/** Many web hosters take no more at once, and refuse the rest. */
const RECIPIENTS_BATCH = 50;

/**
 * Groups of recipients that get the same message. An encrypted one names the keys that open it, so each hidden
 * recipient gets one of their own.
 */
function recipientGroups(draft: Draft): string[][] {
  const all = recipientsOf(draft);
  if (!draft.secure?.encrypt || draft.secure.mode === "none") return chunk(all, RECIPIENTS_BATCH);
  const open = recipientsOf({ ...draft, bcc: [] });
  const hidden = all.slice(open.length);
  return [...chunk(open, RECIPIENTS_BATCH), ...hidden.map((address) => [address])];
}

const newTrackedRecipient = (email: string): TrackedRecipient => ({
  token: newTrackingToken(),
  email,
  status: "delivered",
  confidence: "none",
  bestEventAt: null,
  events: [],
});
