import { useEffect, useState } from "react";
import type { MessageSummary } from "../../common/records/messages";
import { listDate } from "../format/dates";
import { useT } from "../i18n/useT";
import { peopleText } from "../people/rowPeople";
import { useRowPeople } from "../people/usePeople";
import { useStore } from "../store/store";

/** Users step through the list quickly; only the message they stop at is worth announcing. */
const SETTLED_MS = 250;

/** Announces the open message to screen readers, since the keys change it without moving the focus. */
export function AnnounceOpenMail() {
  const activeId = useStore((state) => state.activeId);
  const [message, setMessage] = useState<MessageSummary>();
  useEffect(() => {
    const say = () => setMessage(useStore.getState().messages.find(({ id }) => id === activeId));
    const timer = setTimeout(say, SETTLED_MS);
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
  return [people, message.subject || t("common.noSubject"), listDate(message.date)].join(", ");
}
