import { useState } from "react";
import { toInputValue } from "../../format/dates";
import type { OpenDraft } from "../OpenDraft";

/** When the message is to leave, as the field for it writes the time; empty for at once. */
export function useSchedule(openDraft: OpenDraft) {
  const [schedule, setSchedule] = useState(() => {
    const { sendAt } = openDraft.current;
    return sendAt ? toInputValue(new Date(sendAt)) : "";
  });
  const reschedule = (value: string) => {
    setSchedule(value);
    // Another time counts with the next press on Schedule; none counts at once, or the draft would leave unfinished.
    if (!value && openDraft.current.sendAt) openDraft.patch({ sendAt: null });
  };
  return { schedule, reschedule };
}
