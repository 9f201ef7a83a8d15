import { type MdnReport, parseMdn } from "../../../core/tracking/mdn";
import type { WorkerContext } from "./workerContext";

/** Marks sent mail as read by its recipient when a read receipt arrives. */
export async function recordReadReceipt(context: WorkerContext, raw: Uint8Array): Promise<void> {
  // "receipt" stands in for the message's id, which matters only for mail that is stored.
  const report = parseMdn(await context.readMail(raw, "receipt"));
  // A receipt can also say that the message was deleted unread.
  if (report?.displayed) record(context, report);
}

function record({ db, events }: WorkerContext, report: MdnReport): void {
  const { originalMessageId, from, at, reportingUa } = report;
  const tracked = originalMessageId && db.tracking.byMessageId(originalMessageId);
  if (!tracked) return;
  const reader = from?.toLowerCase();
  const recipient =
    tracked.recipients.find(({ email }) => email.toLowerCase() === reader) ?? tracked.recipients[0];
  if (!recipient) return;
  const stored = db.tracking.addEvent({
    id: `mdn:${recipient.token}:${at}`,
    recipientToken: recipient.token,
    kind: "mdn",
    at,
    approxLocation: null,
    deviceClass: "unknown",
    isScanner: false,
    secondsSinceDelivery: null,
    userAgent: reportingUa,
    linkUrl: null,
  });
  const updatedMessage = stored?.changed && db.tracking.get(tracked.id);
  if (updatedMessage) events.onTrackingChanged?.(updatedMessage, stored.recipient);
}
