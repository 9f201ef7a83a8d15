import {
  ChevronDown,
  ChevronRight,
  Eye,
  Link,
  MailCheck,
  Monitor,
  ShieldAlert,
  Smartphone,
} from "lucide-react";
import {
  AUTO_OPEN_WINDOW_SECONDS,
  type TrackedMessage,
  type TrackedRecipient,
  type TrackingEvent,
} from "../../common/records/tracking";
import { useMinuteRerender } from "../format/clock";
import { fullDate, relativeTime } from "../format/dates";
import { type Translate, useT } from "../i18n/useT";
import { classes } from "../ui/classes";
import { RecipientTickLine } from "./RecipientTickLine";
import { TrackingIcon } from "./TrackingIcon";

export function TrackedRow({
  tracked,
  open,
  onToggle,
}: {
  tracked: TrackedMessage;
  open: boolean;
  onToggle: () => void;
}) {
  const t = useT();
  useMinuteRerender();
  const { recipients, sentAt } = tracked;
  const Arrow = open ? ChevronDown : ChevronRight;
  return (
    <li>
      <button
        type="button"
        aria-expanded={open}
        onClick={onToggle}
        className="flex w-full items-center gap-3 px-4 py-2.5 text-left -outline-offset-2 hover:bg-hover"
      >
        <Arrow aria-hidden className="size-4 shrink-0 text-faint" />
        <span className="min-w-0 flex-1">
          <span className="block truncate font-medium">{tracked.subject || t("tracking.noSubject")}</span>
          <span className="block truncate text-xs text-muted">
            {t(recipients.length === 1 ? "tracking.sent" : "tracking.sentPlural", {
              when: relativeTime(sentAt),
              n: recipients.length,
            })}
          </span>
        </span>
        <TrackingIcon tracked={tracked} size={15} interactive={false} />
      </button>
      {open && (
        <div className="space-y-3 bg-sunken px-4 py-3 pl-11 text-sm">
          <div className="flex gap-3 text-xs text-muted">
            <Method on={tracked.pixel}>{t("tracking.pixel")}</Method>
            <Method on={tracked.links}>{t("tracking.links")}</Method>
            <Method on={tracked.mdn}>{t("tracking.receipt")}</Method>
          </div>
          {recipients.map((recipient) => (
            <Recipient key={recipient.token} recipient={recipient} />
          ))}
        </div>
      )}
    </li>
  );
}

function Method({ on, children }: { on: boolean; children: string }) {
  return on ? <span>{children}</span> : <s className="opacity-70">{children}</s>;
}

function Recipient({ recipient }: { recipient: TrackedRecipient }) {
  const t = useT();
  const { confidence, bestEventAt, events } = recipient;
  return (
    <div>
      <div className="flex items-baseline gap-3">
        <div className="min-w-0 flex-1">
          <RecipientTickLine recipient={recipient} />
        </div>
        <span className="shrink-0 text-xs text-muted">
          {t("tracking.confidence", { level: t(`confidence.${confidence}`) })}
        </span>
        {bestEventAt && <span className="shrink-0 text-xs text-muted">{relativeTime(bestEventAt)}</span>}
      </div>
      {events.length > 0 && (
        <ul className="mt-1 space-y-0.5 border-l pl-3">
          {events.map((event) => (
            <EventRow key={event.id} event={event} />
          ))}
        </ul>
      )}
    </div>
  );
}

const KIND_ICON = { mdn: MailCheck, click: Link, pixel: Eye };
const DEVICES = ["desktop", "mobile", "scanner", "webmail-proxy"] as const;

function deviceText(deviceClass: string, t: Translate): string {
  return t(`device.${DEVICES.find((device) => device === deviceClass) ?? "unknown"}`);
}

function deviceIcon(deviceClass: string) {
  if (deviceClass === "mobile") return Smartphone;
  return deviceClass === "scanner" ? ShieldAlert : Monitor;
}

function EventRow({ event }: { event: TrackingEvent }) {
  const t = useT();
  const { isScanner, secondsSinceDelivery: seconds, approxLocation } = event;
  const KindIcon = KIND_ICON[event.kind];
  const DeviceIcon = deviceIcon(event.deviceClass);
  return (
    <li className="flex items-center gap-2 text-xs text-muted">
      <KindIcon
        aria-hidden
        className={classes("size-3.5 shrink-0", isScanner ? "text-(--track-auto)" : "text-accent")}
      />
      <time dateTime={event.at} className="w-40 shrink-0 truncate tabular-nums">
        {fullDate(event.at)}
      </time>
      <span className="shrink-0 text-ink">{t(`tracking.event.${event.kind}`)}</span>
      <span className="inline-flex min-w-0 items-center gap-1">
        <DeviceIcon aria-hidden className="size-3.5 shrink-0" />
        <span className="truncate">
          {deviceText(event.deviceClass, t)}
          {approxLocation && ` · ${approxLocation}`}
        </span>
      </span>
      {isScanner && (
        <span className="shrink-0 rounded-sm border px-1.5 leading-4">{t("tracking.likelyAutomated")}</span>
      )}
      {/* So soon after delivery, it may have been a program. */}
      {!isScanner && seconds !== null && seconds <= AUTO_OPEN_WINDOW_SECONDS && (
        <span className="shrink-0">{t("tracking.afterDelivery", { n: seconds })}</span>
      )}
      {event.linkUrl && (
        <span className="min-w-0 flex-1 truncate" data-tip={event.linkUrl}>
          {event.linkUrl}
        </span>
      )}
    </li>
  );
}
