import type { MessageSummary } from "../../src/common/records/messages";
import type { TrackedMessage, TrackedRecipient, TrackingEvent } from "../../src/common/records/tracking";

const MINUTE_MS = 60_000;

type Outcome = Pick<TrackedRecipient, "status" | "confidence"> & { events: Partial<TrackingEvent>[] };

/** The possible outcomes of tracked mail, from "surely read" to "arrived". */
export const OUTCOMES: Outcome[] = [
  {
    status: "read",
    confidence: "high",
    events: [{ kind: "pixel" }, { kind: "click", linkUrl: "https://riverside.example/plans" }],
  },
  { status: "opened", confidence: "medium", events: [{ kind: "pixel" }] },
  {
    status: "possibly_auto",
    confidence: "low",
    events: [{ kind: "pixel", deviceClass: "scanner", isScanner: true }],
  },
  { status: "delivered", confidence: "none", events: [] },
];
const UNOPENED = OUTCOMES.at(-1)!;

/** The outcome is that of the first recipient; the others haven't opened it. */
export function trackedMail(sent: MessageSummary, outcome: Outcome, now: number): TrackedMessage {
  const at = new Date(now - 36 * MINUTE_MS).toISOString();
  return {
    id: `tr-${sent.id}`,
    accountId: sent.accountId,
    messageId: sent.messageId!,
    subject: sent.subject,
    sentAt: sent.date,
    pixel: true,
    links: true,
    mdn: false,
    recipients: sent.to.map(({ email }, person) => {
      const token = `${sent.id}-${person}`;
      const { status, confidence, events } = person === 0 ? outcome : UNOPENED;
      return {
        token,
        email,
        status,
        confidence,
        bestEventAt: events.length > 0 ? at : null,
        events: events.map((event, n) => ({
          id: `${token}-${n}`,
          recipientToken: token,
          kind: "pixel",
          at,
          approxLocation: "Bangkok, Thailand",
          deviceClass: "desktop",
          isScanner: false,
          secondsSinceDelivery: 900,
          userAgent: null,
          linkUrl: null,
          ...event,
        })),
      };
    }),
  };
}
