import { z } from "zod";
import type { TrackedRecipient } from "../../../common/records/tracking";
import type { PluginDependencies } from "../options";
import { type HostMethods, method } from "./method";
import { clampedInteger, lenientParameters, parameters, text } from "./parameters";

const CLICKS_MAX = 20;
const LIST_MAX = 500;

/** The methods that report which recipients have read the user's mail. */
export function trackingMethods({ tracking }: Pick<PluginDependencies, "tracking">): HostMethods {
  return {
    "tracking.getStatus": method(
      "tracking.read",
      "anytime",
      parameters("tracking.getStatus", { messageId: text("messageId", 128) }),
      async ({ messageId }) => {
        const tracked = await tracking.forMessage(messageId);
        return tracked && { messageId, sentAt: tracked.sentAt, recipients: tracked.recipients.map(status) };
      },
    ),
    "tracking.listSent": method(
      "tracking.read",
      "anytime",
      lenientParameters({ since: z.string().catch(""), limit: clampedInteger(1, LIST_MAX, 100) }),
      async ({ since, limit }) =>
        (await tracking.list())
          .filter(({ sentAt }) => sentAt >= since)
          .slice(0, limit)
          .map(({ messageId, accountId, subject, sentAt, recipients }) => ({
            messageId,
            accountId,
            subject,
            sentAt,
            recipients: recipients.map((recipient) => ({
              ...status(recipient),
              clicks: clicksByPeople(recipient),
            })),
          })),
    ),
  };
}

/** `bestEventAt` is the time of the first event that showed this status. */
const status = ({ email, status, confidence, bestEventAt }: TrackedRecipient) => ({
  email,
  status,
  confidence,
  bestEventAt,
});

/** Only clicks by people; mail servers follow every link. */
const clicksByPeople = ({ events }: TrackedRecipient) =>
  events
    .filter(({ kind, isScanner }) => kind === "click" && !isScanner)
    .slice(0, CLICKS_MAX)
    .map(({ at, linkUrl }) => ({ at, url: linkUrl }));
