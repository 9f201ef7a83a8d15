import type { TrackedMessage } from "../../common/records/tracking";
import { useDailyRerender } from "../format/clock";
import { useT } from "../i18n/useT";
import { type NamesByAddress, TICK_COLOR, tickLabel, tickSummary, tickTooltip } from "./summaries";
import { Tick } from "./Tick";
import { TrackingDetailsTrigger } from "./TrackingDetailsTrigger";

/** The tick of a sent message, with the number of opens if there was more than one. */
export function TrackingIcon({
  tracked,
  size = 13,
  names,
  interactive = true,
  tabIndex,
}: {
  tracked: TrackedMessage;
  size?: number;
  names?: NamesByAddress;
  interactive?: boolean;
  tabIndex?: number;
}) {
  const t = useT();
  useDailyRerender();
  const summary = tickSummary(tracked);
  const label = tickLabel(summary, t);
  const mark = (
    <span className="inline-flex items-center gap-0.5">
      <Tick status={summary.status} size={size} />
      {summary.opens > 1 && (
        <span
          aria-hidden="true"
          className="text-[10px] font-bold tabular-nums"
          style={{ color: TICK_COLOR[summary.status === "possibly_auto" ? "delivered" : summary.status] }}
        >
          {summary.opens}
        </span>
      )}
    </span>
  );
  if (!interactive) {
    return (
      <span
        role="img"
        aria-label={label}
        data-tip={tickTooltip(tracked, t, names)}
        className="inline-flex shrink-0"
      >
        {mark}
      </span>
    );
  }
  return (
    <TrackingDetailsTrigger tracked={tracked} names={names} label={label} tabIndex={tabIndex}>
      {mark}
    </TrackingDetailsTrigger>
  );
}

/** For tracked mail with no events yet. */
export function DeliveredTrackingIcon() {
  const t = useT();
  const label = t("tick.delivered");
  return (
    <span role="img" aria-label={label} data-tip={label} className="inline-flex shrink-0">
      <Tick status="delivered" />
    </span>
  );
}
