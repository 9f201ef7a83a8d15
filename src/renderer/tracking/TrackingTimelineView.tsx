import { useState } from "react";
import type { TrackedMessage } from "../../common/records/tracking";
import { useDailyRerender } from "../format/clock";
import { dayTime, fullDate } from "../format/dates";
import { type Translate, useT } from "../i18n/useT";
import { type NamesByAddress, tickSummary, tickTitle } from "./summaries";
import { Tick } from "./Tick";
import {
  collapse,
  ENTRIES_SHOWN,
  hiddenCount,
  messageTimeline,
  RECIPIENTS_SHOWN,
  type RecipientTimeline,
  sentEntry,
  shortLink,
  type TimelineEntry,
  visibleEntries,
} from "./timeline";

const MORE = "cursor-pointer text-accent hover:underline";

export interface TimelineProps {
  tracked: TrackedMessage;
  names?: NamesByAddress;
  /** The token of the recipient to show first. */
  tokenToListFirst?: string;
}

/** Everything that happened to a tracked message, person by person. */
export function TrackingTimelineView({ tracked, names, tokenToListFirst }: TimelineProps) {
  const t = useT();
  useDailyRerender();
  const [showsAutomatic, setShowsAutomatic] = useState(false);
  const [showsEverybody, setShowsEverybody] = useState(false);

  // One tick means that the message was delivered, two that it was opened, perhaps only by a program.
  const summary = tickSummary(tracked);
  const timelines = messageTimeline(tracked, names);
  const ordered = [
    ...timelines.filter((timeline) => timeline.token === tokenToListFirst),
    ...timelines.filter((timeline) => timeline.token !== tokenToListFirst),
  ];
  const { shown, more } = collapse(ordered, RECIPIENTS_SHOWN, showsEverybody);
  const several = ordered.length > 1;
  const automaticCount = hiddenCount(ordered);
  return (
    <div>
      <div className="flex items-start gap-2 pb-2">
        <Tick status={summary.status} size={16} className="mt-0.5" />
        <div className="min-w-0">
          <div className="font-semibold">{tickTitle(summary, t)}</div>
          {tracked.subject && <div className="truncate text-xs text-muted">{tracked.subject}</div>}
        </div>
      </div>
      {shown.map((timeline) => (
        <RecipientSection
          key={timeline.token}
          timeline={timeline}
          showsAutomatic={showsAutomatic}
          withHeader={several}
        />
      ))}
      {more > 0 && (
        <button type="button" className={`${MORE} py-1`} onClick={() => setShowsEverybody(true)}>
          {t("opens.moreMany", { n: more })}
        </button>
      )}
      <ol className={several ? "mt-2 border-t border-line pt-2" : ""}>
        <EntryRow entry={sentEntry(tracked)} />
      </ol>
      {automaticCount > 0 && (
        <div className="mt-2 flex items-baseline justify-between gap-2 text-xs text-muted">
          <span>
            {automaticCount === 1 ? t("opens.hiddenOne") : t("opens.hiddenMany", { n: automaticCount })}
          </span>
          <button
            type="button"
            aria-pressed={showsAutomatic}
            className={`${MORE} shrink-0`}
            onClick={() => setShowsAutomatic(!showsAutomatic)}
          >
            {showsAutomatic ? t("opens.hide") : t("opens.show")}
          </button>
        </div>
      )}
    </div>
  );
}

function opensText(opens: number, t: Translate): string {
  if (opens === 0) return t("opens.noneShort");
  return opens === 1 ? t("opens.countOne") : t("opens.countMany", { n: opens });
}

function RecipientSection({
  timeline,
  showsAutomatic,
  withHeader,
}: {
  timeline: RecipientTimeline;
  showsAutomatic: boolean;
  withHeader: boolean;
}) {
  const t = useT();
  const [showsAll, setShowsAll] = useState(false);
  const { shown, more } = collapse(visibleEntries(timeline, showsAutomatic), ENTRIES_SHOWN, showsAll);
  return (
    <section className={withHeader ? "pt-1.5" : ""}>
      {withHeader && (
        <div className="flex items-center gap-1.5" title={timeline.email}>
          <Tick status={timeline.status} size={12} />
          <span className="min-w-0 flex-1 truncate font-medium">{timeline.name}</span>
          <span className="shrink-0 text-xs text-muted">{opensText(timeline.opens, t)}</span>
        </div>
      )}
      {!withHeader && shown.length === 0 && <p className="pb-1 text-muted">{t("opens.nothingYet")}</p>}
      <ol className={withHeader ? "pl-[18px]" : ""}>
        {shown.map((entry) => (
          <EntryRow key={entry.id} entry={entry} />
        ))}
      </ol>
      {more > 0 && (
        <button type="button" className={`${MORE} py-0.5`} onClick={() => setShowsAll(true)}>
          {t("opens.showMore", { n: more })}
        </button>
      )}
    </section>
  );
}

function entryText({ kind, isAutomatic }: TimelineEntry, t: Translate): string {
  if (isAutomatic && kind === "open") return t("opens.automaticOpen");
  if (isAutomatic && kind === "click") return t("opens.automaticClick");
  return t(`opens.${kind}`);
}

function EntryRow({ entry }: { entry: TimelineEntry }) {
  const t = useT();
  const quiet = entry.kind === "sent" || (entry.isAutomatic && entry.kind !== "receipt");
  return (
    <li className="flex items-baseline gap-2 py-0.5">
      <span className={`min-w-0 flex-1 truncate ${quiet ? "text-muted" : ""}`}>
        {entryText(entry, t)}
        {entry.link && (
          <span className="text-muted" data-tip={entry.link}>
            {" · "}
            {shortLink(entry.link)}
          </span>
        )}
        {entry.isEarly && (
          <span className="text-muted">
            {" · "}
            {t("opens.maybeAuto")}
          </span>
        )}
      </span>
      <time
        dateTime={entry.at}
        data-tip={fullDate(entry.at)}
        className="shrink-0 text-xs text-muted tabular-nums"
      >
        {dayTime(entry.at)}
      </time>
    </li>
  );
}
