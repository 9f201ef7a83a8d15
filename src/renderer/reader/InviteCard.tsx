import {
  Calendar,
  Check,
  CircleHelp,
  Clock,
  type LucideIcon,
  MapPin,
  Repeat,
  User,
  Users,
  X,
} from "lucide-react";
import { type ReactNode, useEffect, useMemo, useState } from "react";
import { parseICalendar } from "../../common/calendar/parseICalendar";
import type {
  CalendarAttendee,
  CalendarEvent,
  CalendarInvite,
  InviteAnswer,
  InviteResponse,
} from "../../common/records/calendar";
import type { Attachment, MessageSummary } from "../../common/records/messages";
import { formatDate } from "../format/dates";
import { type Translate, useT } from "../i18n/useT";
import { useAccount } from "../people/usePeople";
import { bridgeMessage } from "../store/bridgeError";
import { useStore } from "../store/store";
import { Banner } from "../ui/Banner";
import { Button } from "../ui/Button";
import { classes } from "../ui/classes";
import { Spinner } from "../ui/Spinner";
import { useDataUrl } from "./dataUrls";
import { dataUrlToText, describeRRule, formatWhen, zoneText } from "./inviteText";

type Answer = InviteAnswer["partstat"];

const GUESTS_SHOWN = 6;
const LINES_SHOWN = 6;

export function isInvitation({ mimeType, filename }: Pick<Attachment, "mimeType" | "filename">): boolean {
  const type = mimeType.split(";")[0]!.trim().toLowerCase();
  return type === "text/calendar" || type === "application/ics" || /\.ics$/i.test(filename);
}

export function calendarAttachments(attachments: Attachment[]): Attachment[] {
  return attachments.filter(isInvitation);
}

function partstatText(partstat: string, t: Translate): string {
  switch (partstat) {
    case "NEEDS-ACTION":
    case "ACCEPTED":
    case "DECLINED":
    case "TENTATIVE":
    case "DELEGATED":
      return t(`invite.partstat.${partstat}`);
    default:
      return "";
  }
}

const PARTSTAT_CLASS: Record<string, string> = {
  ACCEPTED: "bg-success-soft text-success",
  DECLINED: "bg-danger-soft text-danger",
  TENTATIVE: "bg-caution-soft text-caution",
};

/** A meeting that came with a message: what, when and where, and the user's answer. */
export function InviteCard({ message, attachments }: { message: MessageSummary; attachments: Attachment[] }) {
  const t = useT();
  const attachment = attachments[0]!;
  const { url, loading } = useDataUrl(attachment.id);
  const invite = useMemo(() => (url ? parseICalendar(dataUrlToText(url)) : null), [url]);
  const event = invite?.events.find(({ recurrenceIdRaw }) => !recurrenceIdRaw) ?? invite?.events[0];
  if (loading) {
    return (
      <p className="flex items-center gap-2 text-sm text-muted">
        <Spinner />
        {t("invite.reading")}
      </p>
    );
  }
  if (!invite || !event) {
    return (
      <div className="flex items-center gap-2 text-sm">
        <Calendar aria-hidden className="size-4 text-muted" />
        <span className="min-w-0 truncate">
          {t("invite.calendarAttachment", { name: attachment.filename })}
        </span>
        <Button look="quiet" size="sm" onClick={() => void mail.attachments.open(attachment.id)}>
          {t("common.open")}
        </Button>
      </div>
    );
  }
  return <EventCard message={message} attachment={attachment} invite={invite} event={event} />;
}

interface EventProps {
  message: MessageSummary;
  attachment: Attachment;
  invite: CalendarInvite;
  event: CalendarEvent;
}

function EventCard({ message, attachment, invite, event }: EventProps) {
  const t = useT();
  const cancelled = invite.method === "CANCEL" || event.status === "CANCELLED";
  const isReply = invite.method === "REPLY";
  const replier = isReply ? event.attendees[0] : undefined;
  const canAnswer = !cancelled && !isReply && event.organizer !== null && invite.method !== "PUBLISH";
  const zone = zoneText(event.start);
  return (
    <section className="space-y-2 rounded-xl border p-4 text-sm">
      {cancelled && <Banner tone="danger">{t("invite.cancelled")}</Banner>}
      {replier && <ReplierLine replier={replier} />}
      <h2 className={classes("text-lg font-semibold break-words", cancelled && "text-muted line-through")}>
        {event.summary || t("invite.noTitle")}
      </h2>
      <InviteDetailRow icon={Clock}>
        {formatWhen(event.start, event.end, t)}
        {zone && <span className="text-muted"> ({zone})</span>}
      </InviteDetailRow>
      {event.rrule && <InviteDetailRow icon={Repeat}>{describeRRule(event.rrule)}</InviteDetailRow>}
      {event.location && <InviteDetailRow icon={MapPin}>{event.location}</InviteDetailRow>}
      {event.organizer && (
        <InviteDetailRow icon={User}>
          <span className="text-muted">{t("invite.organizer")}</span>{" "}
          {event.organizer.name || event.organizer.email}
          {event.organizer.name && <span className="text-muted"> &lt;{event.organizer.email}&gt;</span>}
        </InviteDetailRow>
      )}
      <Guests accountId={message.accountId} attendees={event.attendees} />
      <Description text={event.description} />
      {canAnswer && <AnswerRow message={message} attachment={attachment} event={event} />}
    </section>
  );
}

function InviteDetailRow({ icon: Icon, children }: { icon: LucideIcon; children: ReactNode }) {
  return (
    <div className="flex items-start gap-2.5">
      <Icon aria-hidden className="mt-0.5 size-4 shrink-0 text-muted" />
      <div className="selectable min-w-0 flex-1 break-words">{children}</div>
    </div>
  );
}

function ReplierLine({ replier }: { replier: CalendarAttendee }) {
  const t = useT();
  return (
    <p className={classes("rounded-lg px-3 py-2", PARTSTAT_CLASS[replier.partstat] ?? "bg-sunken")}>
      {t("invite.replierLine", {
        who: replier.name || replier.email,
        status: partstatText(replier.partstat, t).toLowerCase() || t("invite.repliedTo"),
      })}
    </p>
  );
}

function useOwnIdentities(accountId: string): Set<string> {
  const account = useAccount(accountId);
  return new Set(account?.identities.map(({ email }) => email.toLowerCase()));
}

function Guests({ accountId, attendees }: { accountId: string; attendees: CalendarAttendee[] }) {
  const t = useT();
  const own = useOwnIdentities(accountId);
  const [all, setAll] = useState(false);
  if (attendees.length === 0) return null;
  const shown = all ? attendees : attendees.slice(0, GUESTS_SHOWN);
  const more = attendees.length - shown.length;
  return (
    <InviteDetailRow icon={Users}>
      <div className="flex flex-wrap items-center gap-1.5">
        <span className="text-muted">
          {t(attendees.length === 1 ? "invite.guests" : "invite.guestsPlural", { n: attendees.length })}
        </span>
        {shown.map((guest) => (
          <span
            key={guest.email}
            data-tip={`${guest.email} · ${partstatText(guest.partstat, t) || guest.partstat}`}
            className={classes(
              "max-w-48 truncate rounded-full px-2 text-xs leading-5",
              PARTSTAT_CLASS[guest.partstat] ?? "bg-sunken text-muted",
              own.has(guest.email) && "ring-1 ring-accent",
            )}
          >
            {guest.name || guest.email}
          </span>
        ))}
        {more > 0 && (
          <button
            type="button"
            onClick={() => setAll(true)}
            className="text-xs font-medium text-accent hover:underline"
          >
            {t("invite.more", { n: more })}
          </button>
        )}
      </div>
    </InviteDetailRow>
  );
}

function Description({ text }: { text: string }) {
  const t = useT();
  const [all, setAll] = useState(false);
  if (!text) return null;
  const lines = text.split("\n");
  const cut = !all && lines.length > LINES_SHOWN;
  return (
    <div className="selectable border-t pt-2 break-words whitespace-pre-wrap text-muted">
      {cut ? lines.slice(0, LINES_SHOWN).join("\n") : text}
      {cut && (
        <button
          type="button"
          onClick={() => setAll(true)}
          className="block font-medium text-accent hover:underline"
        >
          {t("common.showMore")}
        </button>
      )}
    </div>
  );
}

const ANSWERS: { answer: Answer; key: "accept" | "tentative" | "decline"; icon: LucideIcon; on: string }[] = [
  { answer: "ACCEPTED", key: "accept", icon: Check, on: "bg-success" },
  { answer: "TENTATIVE", key: "tentative", icon: CircleHelp, on: "bg-caution" },
  { answer: "DECLINED", key: "decline", icon: X, on: "bg-danger" },
];

function AnswerRow({ message, attachment, event }: Omit<EventProps, "invite">) {
  const t = useT();
  const { accountId, id: messageId } = message;
  const [response, setResponse] = useState<InviteResponse | null>(null);
  const [sending, setSending] = useState<Answer | null>(null);

  useEffect(() => {
    let current = true;
    const show = (answer: InviteResponse | null) => {
      if (current) setResponse(answer);
    };
    mail.calendar.response(accountId, event.uid).then(show, () => show(null));
    return () => {
      current = false;
    };
  }, [accountId, event.uid]);

  const respond = async (partstat: Answer) => {
    setSending(partstat);
    const { showToast } = useStore.getState();
    try {
      const request = { messageId, attachmentId: attachment.id, uid: event.uid, partstat };
      const sent = await mail.calendar.respond(request);
      setResponse(sent.response);
      showToast(
        t(sent.undoUntil ? "invite.replyQueued" : "invite.replySent", {
          status: partstatText(partstat, t),
          to: event.organizer?.name || event.organizer?.email || "",
        }),
      );
    } catch (error) {
      showToast(bridgeMessage(error));
    } finally {
      setSending(null);
    }
  };
  return (
    <div className="flex flex-wrap items-center gap-2 border-t pt-3">
      {ANSWERS.map(({ answer, key, icon: Icon, on }) => {
        const active = response?.partstat === answer;
        return (
          <Button
            key={answer}
            size="sm"
            aria-pressed={active}
            disabled={sending !== null}
            onClick={() => respond(answer)}
            className={active ? `${on} border-transparent text-white! dark:text-black!` : ""}
          >
            {sending === answer ? <Spinner /> : <Icon aria-hidden className="size-4" />}
            {t(`invite.${key}`)}
          </Button>
        );
      })}
      <AnswerStatus accountId={accountId} event={event} response={response} />
    </div>
  );
}

function AnswerStatus({
  accountId,
  event,
  response,
}: {
  accountId: string;
  event: CalendarEvent;
  response: InviteResponse | null;
}) {
  const t = useT();
  const own = useOwnIdentities(accountId);
  const account = useAccount(accountId);
  const guest = event.attendees.find(({ email }) => own.has(email));
  const said = (partstat: string) => partstatText(partstat, t).toLowerCase();
  let text: string;
  if (response) {
    const date = formatDate(new Date(response.respondedAt), { dateStyle: "medium" });
    text = t("invite.youResponded", { status: said(response.partstat), date });
    if (response.sequence < event.sequence) text += t("invite.stale");
  } else if (guest && guest.partstat !== "NEEDS-ACTION" && guest.partstat !== "UNKNOWN") {
    text = t("invite.organizerHasYou", { status: said(guest.partstat) });
  } else if (guest) {
    text = t("invite.replyToOrganizerOnly");
  } else {
    text = t("invite.replyingAs", { email: account?.email ?? t("invite.you") });
  }
  return <span className="min-w-40 flex-1 text-xs text-pretty text-muted">{text}</span>;
}
