import type { TrackedMessage, TrackedRecipient } from "../../common/records/tracking";
import { useMinuteRerender } from "../format/clock";
import { useT } from "../i18n/useT";
import { type NamesByAddress, recipientName, recipientStats, recipientWords } from "./summaries";
import { Tick } from "./Tick";
import { TrackingDetailsTrigger } from "./TrackingDetailsTrigger";

/** One recipient's status. If the tracked message is available, it also opens the details. */
export function RecipientTickLine({
  recipient,
  names,
  tracked,
}: {
  recipient: TrackedRecipient;
  names?: NamesByAddress;
  tracked?: TrackedMessage;
}) {
  const t = useT();
  useMinuteRerender();
  const name = recipientName(recipient.email, names);
  const words = recipientWords(recipient, t);
  const { opens } = recipientStats(recipient);
  const details = opens > 1 ? t("opens.seeAll", { n: opens }) : t("opens.seeDetails");
  const tick = <Tick status={recipient.status} />;
  const trigger = { tracked: tracked!, names, tokenToListFirst: recipient.token };
  return (
    <div className="flex min-w-0 items-center gap-1.5" data-tip={recipient.email}>
      <span className="max-w-[45%] shrink-0 truncate">{name}:</span>
      {tracked ? (
        <TrackingDetailsTrigger {...trigger} label={`${name}: ${words}`}>
          {tick}
        </TrackingDetailsTrigger>
      ) : (
        tick
      )}
      <span className="min-w-0 truncate text-muted">{words}</span>
      {tracked && recipient.events.length > 0 && (
        <TrackingDetailsTrigger {...trigger} label={details} opensOnHover={false}>
          <span className="whitespace-nowrap text-accent hover:underline">{details}</span>
        </TrackingDetailsTrigger>
      )}
    </div>
  );
}
