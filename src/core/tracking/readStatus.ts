import {
  AUTO_OPEN_WINDOW_SECONDS,
  READ_STATUSES,
  type ReadConfidence,
  type ReadRanking,
  type ReadStatus,
  type TrackingEvent,
} from "../../common/records/tracking";

const CONFIDENCE: Record<ReadStatus, ReadConfidence> = {
  delivered: "none",
  possibly_auto: "low",
  opened: "medium",
  read: "high",
};

function statusOf(event: TrackingEvent): ReadStatus {
  if (event.kind === "mdn") return "read";
  if (event.kind === "click") return event.isScanner ? "possibly_auto" : "read";
  const { secondsSinceDelivery: seconds } = event;
  const automatic =
    event.isScanner ||
    event.deviceClass === "scanner" ||
    (seconds !== null && seconds <= AUTO_OPEN_WINDOW_SECONDS);
  return automatic ? "possibly_auto" : "opened";
}

/** Whether the event says more than is known already. */
export const raisesStatus = (event: TrackingEvent, known: string): boolean =>
  READ_STATUSES.indexOf(statusOf(event)) > READ_STATUSES.indexOf(known as ReadStatus);

/** The highest status any event reaches, and the earliest event that reaches it. */
export function rankEvents(events: readonly TrackingEvent[]): ReadRanking {
  let status: ReadStatus = "delivered";
  let bestEventAt: string | null = null;
  for (const event of events) {
    const reached = statusOf(event);
    const rise = READ_STATUSES.indexOf(reached) - READ_STATUSES.indexOf(status);
    if (rise > 0 || (rise === 0 && bestEventAt !== null && event.at < bestEventAt)) {
      status = reached;
      bestEventAt = event.at;
    }
  }
  return { status, confidence: CONFIDENCE[status], bestEventAt };
}
