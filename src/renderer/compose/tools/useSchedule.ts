import { useState } from "react";
import { toInputValue } from "../../format/dates";
import type { OpenDraft } from "../OpenDraft";

/** Stands for a time that is missing or half-typed, since an empty one means "send now". */
export const INVALID_TIME = "…";

export const canSendAt = (schedule: string) => schedule === "" || new Date(schedule).getTime() > Date.now();

/** The time to send the message, in the input's format; empty to send it now. */
export function useSchedule(openDraft: OpenDraft) {
  const [schedule, setSchedule] = useState(() => {
    const { sendAt } = openDraft.current;
    return sendAt ? toInputValue(new Date(sendAt)) : "";
  });
  const editTime = (value: string) => {
    setSchedule(value);
    if (!value && openDraft.current.sendAt) openDraft.patch({ sendAt: null });
  };
  /**
   * A message that is already scheduled takes the new time once it is fully typed. Any other message waits
   * for a click on Schedule, or it could be sent unfinished.
   */
  const rescheduleLetter = () => {
    if (!openDraft.current.sendAt || !schedule || !canSendAt(schedule)) return;
    const sendAt = new Date(schedule).toISOString();
    if (toInputValue(new Date(openDraft.current.sendAt)) !== schedule) openDraft.patch({ sendAt });
  };
  /**
   * Whether the window can be closed. A scheduled letter can't while the field holds an invalid new time; its stored
   * time is fine even if it has passed.
   */
  const canClose = () => {
    const { sendAt } = openDraft.current;
    return !sendAt || canSendAt(schedule) || schedule === toInputValue(new Date(sendAt));
  };
  return { schedule, editTime, rescheduleLetter, canClose };
}
