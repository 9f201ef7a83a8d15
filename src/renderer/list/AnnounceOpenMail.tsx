import { useEffect, useState } from "react";
import type { MessageSummary } from "../../common/records/messages";
import { listDate } from "../format/dates";
import { useT } from "../i18n/useT";
import { effectiveRisk } from "../people/risk";
import { peopleText } from "../people/rowPeople";
import { useAccount, useRowPeople } from "../people/usePeople";
import { useStore } from "../store/store";

/** Users step through the list quickly; only the message they stop at is worth announcing. */
const SETTLED_MS = 250;

/** Announces the open message to screen readers, since the keys change it without moving the focus. */
export function AnnounceOpenMail() {
  const activeId = useStore((state) => state.activeId);
  const [announcedId, setAnnouncedId] = useState<string | null>(null);
  // Follows the list, since some warnings come only after the message has loaded.
  const message = useStore(({ messages }) => messages.find(({ id }) => id === announcedId));
  useEffect(() => {
    const timer = setTimeout(() => setAnnouncedId(activeId), SETTLED_MS);
    return () => clearTimeout(timer);
  }, [activeId]);
  return (
    <p aria-live="polite" className="sr-only">
      {message && <MailName message={message} />}
    </p>
  );
}

function MailName({ message }: { message: MessageSummary }) {
  const t = useT();
  const people = peopleText(useRowPeople(message), t);
  const account = useAccount(message.accountId);
  const settings = useStore((state) => state.settings);
  const { level } = effectiveRisk(message, account, settings);
  const warning = level === "none" ? [] : [t(`risk.banner.${level}`)];
  return [...warning, people, message.subject || t("common.noSubject"), listDate(message.date)].join(", ");
}
