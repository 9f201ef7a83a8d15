// biome-ignore-all lint/a11y: the list is a grid of our own; its keys work on the open message, not on a focused row
import { AlarmClock, Paperclip, ShieldAlert, Star } from "lucide-react";
import { type DragEvent, type MouseEvent, memo } from "react";
import type { InboxCategory } from "../../common/records/categories";
import type { MessageSummary, PriorityLabel } from "../../common/records/messages";
import { Avatar } from "../avatars/Avatar";
import { fullDate, listDate } from "../format/dates";
import { useT } from "../i18n/useT";
import { peopleText } from "../people/rowPeople";
import { useAccount, useRowPeople } from "../people/usePeople";
import { readAhead } from "../reader/readAhead";
import { effectiveRisk, trustRing } from "../reader/risk";
import { MAIL_DRAG } from "../sidebar/mailDrop";
import { useStore } from "../store/store";
import { tabKey } from "../store/tabs";
import { namesOf } from "../tracking/summaries";
import { DeliveredTrackingIcon, TrackingIcon } from "../tracking/Tick";
import { Checkbox } from "../ui/Checkbox";
import { Chip } from "../ui/Chip";
import { classes } from "../ui/classes";
import { snoozeLabel } from "./snoozeTimes";

const LABEL_STYLE: Record<PriorityLabel, string> = {
  needs_reply: "bg-danger/15 text-danger",
  fyi: "bg-accent/15 text-accent",
  receipt: "bg-success/15 text-success",
  newsletter: "bg-sunken text-muted",
};

/** What a row does; the same object for every row, so that rows need not draw again. */
export interface RowActions {
  open(message: MessageSummary): void;
  toggle(id: string): void;
  range(id: string): void;
  star(message: MessageSummary): void;
  menu(id: string, x: number, y: number): void;
}

interface MessageRowProps {
  message: MessageSummary;
  active: boolean;
  selected: boolean;
  /** Some row is selected: every row shows its box. */
  showCheck: boolean;
  showAccount: boolean;
  accountColor: string;
  accountLabel: string;
  tabTag: InboxCategory | null;
  actions: RowActions;
}

function rowLook({ unread, active, selected }: { unread: boolean; active: boolean; selected: boolean }) {
  const ink = unread ? "font-semibold text-ink" : "text-ink/80";
  return {
    row: active
      ? "bg-selected ring-2 ring-inset ring-accent/45"
      : selected
        ? "bg-accent/10"
        : "hover:bg-hover",
    sender: ink,
    subject: ink,
    date: unread ? "font-semibold text-ink" : "text-muted",
    snippet: "text-muted",
    dot: unread,
  };
}

/** Tab stops at the open message's row only: with every row it would never come to the end of the list. */
const tabStop = (active: boolean) => (active ? 0 : -1);

export const MessageRow = memo(function MessageRow(props: MessageRowProps) {
  const { message, active, selected, showCheck, actions } = props;
  const t = useT();
  const account = useAccount(message.accountId);
  const settings = useStore((state) => state.settings);
  const known = useStore((state) => state.knownSenders);
  const people = useRowPeople(message);
  const look = rowLook({ unread: !message.flags.seen, active, selected });
  const ring = people.outgoing ? null : trustRing(message, account, settings, known);

  const onClick = (event: MouseEvent) => {
    if (event.shiftKey) actions.range(message.id);
    else if (event.ctrlKey || event.metaKey) actions.toggle(message.id);
    else actions.open(message);
  };
  const onDragStart = (event: DragEvent) => {
    const ids = selected ? useStore.getState().selectedIds : [message.id];
    event.dataTransfer.setData(MAIL_DRAG, ids.join(","));
    event.dataTransfer.effectAllowed = "move";
  };
  return (
    <div
      role="row"
      data-id={message.id}
      aria-selected={active || selected}
      draggable
      // Until the button is let go, the text is there.
      onPointerDown={() => readAhead(message)}
      onClick={onClick}
      onContextMenu={(event) => {
        event.preventDefault();
        actions.menu(message.id, event.clientX, event.clientY);
      }}
      onDragStart={onDragStart}
      className={classes(
        "group mx-1.5 flex items-start gap-2.5 rounded-lg pr-2 pl-1.5 py-(--row-pad)",
        look.row,
      )}
    >
      <div role="gridcell" className="flex h-15 w-9 shrink-0 flex-col-reverse items-center justify-between">
        <Checkbox
          checked={selected}
          label={t("list.select")}
          tabIndex={tabStop(active)}
          data-tip={t("list.select")}
          onClick={(event) => {
            event.stopPropagation();
            if (event.shiftKey) actions.range(message.id);
            else actions.toggle(message.id);
          }}
          className={
            selected || showCheck ? "" : "opacity-0 group-hover:opacity-100 focus-visible:opacity-100"
          }
        />
        <Avatar address={people.avatar} seed={message.subject} size={32} ring={ring} className="mt-1" />
      </div>
      <div role="gridcell" className="relative min-w-0 flex-1">
        <FirstLine {...props} people={people} look={look} />
        <SecondLine {...props} look={look} />
        <div className={classes("h-5 truncate pr-7 text-sm leading-5", look.snippet)}>{message.snippet}</div>
        <StarButton message={message} active={active} onStar={actions.star} />
      </div>
    </div>
  );
});

type Look = ReturnType<typeof rowLook>;

function FirstLine({
  message,
  showAccount,
  accountColor,
  accountLabel,
  people,
  look,
}: MessageRowProps & { people: ReturnType<typeof useRowPeople>; look: Look }) {
  const t = useT();
  const account = useAccount(message.accountId);
  const settings = useStore((state) => state.settings);
  const { level } = effectiveRisk(message, account, settings);
  const nobody = people.outgoing && people.names.length === 0;
  return (
    <div className="flex items-center gap-1.5 leading-5">
      {look.dot && (
        <span
          role="img"
          aria-label={t("list.markUnread")}
          data-tip={t("list.markUnread")}
          className="size-2 shrink-0 rounded-full bg-accent"
        />
      )}
      <span className={classes("min-w-0 flex-1 truncate", nobody ? "text-muted" : look.sender)}>
        {peopleText(people, t)}
      </span>
      {level !== "none" && (
        <span
          data-tip={t(`risk.tag.${level}Title`)}
          className={classes(
            "inline-flex shrink-0 items-center gap-1 rounded-sm px-1.5 text-2xs leading-[1.125rem] font-medium",
            level === "danger" ? "bg-danger-soft text-danger" : "bg-caution-soft text-caution",
          )}
        >
          <ShieldAlert aria-hidden className="size-3" />
          {t(`risk.tag.${level}`)}
        </span>
      )}
      {people.fromTag ? (
        <Chip
          color={accountColor}
          className="max-w-[45%]"
          tip={t("list.sentFromTitle", { email: people.sentFrom })}
        >
          {t("list.sentFrom", { label: people.fromTag })}
        </Chip>
      ) : (
        showAccount && (
          <Chip
            color={accountColor}
            className="max-w-[40%]"
            tip={t("list.accountTitle", { email: account?.email ?? accountLabel })}
          >
            {accountLabel}
          </Chip>
        )
      )}
      <time dateTime={message.date} className={classes("shrink-0 text-xs tabular-nums", look.date)}>
        {listDate(message.date)}
      </time>
    </div>
  );
}

function SecondLine({ message, active, tabTag, look }: MessageRowProps & { look: Look }) {
  const t = useT();
  const labels = useStore((state) => state.labels).filter(({ id }) => message.labels.includes(id));
  const { snoozedUntil, aiLabel } = message;
  return (
    <div className="flex items-center gap-1.5 text-sm leading-5">
      <span className={classes("min-w-0 flex-1 truncate", look.subject)}>
        {message.subject || t("common.noSubject")}
      </span>
      <span className="flex max-w-[55%] min-w-0 items-center gap-1.5 overflow-hidden">
        {tabTag && <Chip tip={t("tabs.filedIn", { tab: t(tabKey(tabTag)) })}>{t(tabKey(tabTag))}</Chip>}
        {message.hasAttachments && <Paperclip aria-hidden className="size-3.5 shrink-0 text-faint" />}
        {aiLabel && (
          <Chip tone={LABEL_STYLE[aiLabel]} tip={t("ai.badgeTitle")}>
            {t(`ai.label.${aiLabel}`)}
          </Chip>
        )}
        <TrackingMark message={message} active={active} />
        {labels.map((label) => (
          <Chip key={label.id} color={label.color} className="min-w-5 shrink!">
            {label.name}
          </Chip>
        ))}
        {snoozedUntil && (
          <Chip tone="bg-caution-soft text-caution" className="max-w-[10rem]" tip={fullDate(snoozedUntil)}>
            <AlarmClock aria-hidden className="mr-1 inline size-3 align-[-2px]" />
            {snoozeLabel(snoozedUntil, t)}
          </Chip>
        )}
      </span>
    </div>
  );
}

function TrackingMark({ message, active }: { message: MessageSummary; active: boolean }) {
  const { trackingId, messageId } = message;
  const tracked = useStore(
    (state) =>
      (trackingId ? state.tracked[trackingId] : undefined) ??
      (messageId ? state.trackedByMessageId[messageId] : undefined),
  );
  if (tracked)
    return <TrackingIcon tracked={tracked} names={namesOf(message.to)} tabIndex={tabStop(active)} />;
  return trackingId ? <DeliveredTrackingIcon /> : null;
}

function StarButton({
  message,
  active,
  onStar,
}: {
  message: MessageSummary;
  active: boolean;
  onStar: (message: MessageSummary) => void;
}) {
  const t = useT();
  const { flagged } = message.flags;
  return (
    <button
      type="button"
      aria-label={t("tool.star")}
      aria-pressed={flagged}
      tabIndex={tabStop(active)}
      data-tip={t("tool.star")}
      onClick={(event) => {
        event.stopPropagation();
        onStar(message);
      }}
      className={classes(
        "absolute -right-1 bottom-0 grid size-5 place-items-center rounded-sm",
        flagged
          ? "text-star"
          : "text-faint opacity-0 group-hover:opacity-100 hover:text-star focus-visible:opacity-100",
      )}
    >
      <Star aria-hidden className="size-4" fill={flagged ? "currentColor" : "none"} />
    </button>
  );
}
