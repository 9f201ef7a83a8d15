import { useEffect, useState } from "react";
import type { MessageSummary } from "../../common/records/messages";
import { listDate } from "../format/dates";
import { useT } from "../i18n/useT";
import { peopleText } from "../people/rowPeople";
import { useRowPeople } from "../people/usePeople";
import { useStore } from "../store/store";

/** Keys that lead through the list are pressed fast; only where they end is worth saying. */
const SETTLED_MS = 250;

/** Tells a screen reader which message is open: the keys lead from one to the next without moving the focus. */
export function SpokenMail() {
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
