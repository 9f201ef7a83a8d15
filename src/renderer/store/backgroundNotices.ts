import type { SortingState } from "../../common/records/categories";
import { formatNumber } from "../format/numbers";
import { t } from "../i18n/t";
import { createAutoMoveHandler, senderName } from "./movedMail";
import { reportAction } from "./notices";
import { showWokenNotice } from "./snoozing";
import type { GetStore, SetStore } from "./store";
import { sortSummary } from "./tabs";

/** Shows short notices for things that happened in the background. */
export function subscribeToNotices(set: SetStore, get: GetStore): void {
  const showToast = (text: string) => get().showToast(text);
  const subjectOrNone = (subject: string) => subject || t("common.noSubject");

  mail.on("sorting:status", (state) => handleSortingState(state, set, get));
  // Mail that a rule has moved, or that changed its tab when its body arrived.
  mail.on("mail:moved", createAutoMoveHandler(set, get));
  // A sign-in code from a new mail.
  mail.on("code:copied", () => showToast(t("notify.codeCopied")));
  let newMailText: string | null = null;
  mail.on("newmail", ({ messages }) => {
    const [first] = messages;
    // New mail shows in the list anyway, so don't replace another notice, such as a failed send, that appears
    // nowhere else.
    if (!first || (get().toast !== null && get().toast !== newMailText)) return;
    const who = senderName(first);
    const n = messages.length;
    newMailText = n === 1 ? t("toast.newMailFrom", { who }) : t("toast.newMessages", { n });
    showToast(newMailText);
  });
  mail.on("snooze:woke", ({ messages }) => {
    const [first] = messages;
    if (!first) return;
    const n = messages.length;
    const one = t("toast.backInInbox", { subject: subjectOrNone(first.subject) });
    showWokenNotice(messages, n === 1 ? one : t("toast.snoozedBack", { n }), get);
  });
  // Also reports failed moves and flag changes. `change` names those, and is absent for a permanent deletion.
  mail.on("delete:failed", ({ change, count, gaveUp }) => {
    const textKey = change ? (`refused.${change}` as const) : gaveUp ? "forever.gaveUp" : "forever.retrying";
    const text = t(textKey, { n: formatNumber(count) });
    get().showToast(text, reportAction(get, "delete-failed"));
    if (gaveUp) void get().loadMessages();
  });
  mail.on("tracking:changed", ({ tracked, recipient, quiet }) => {
    set((state) => ({
      tracked: { ...state.tracked, [tracked.id]: tracked },
      trackedByMessageId: new Map(state.trackedByMessageId).set(tracked.messageId, tracked),
    }));
    if (quiet || (recipient.status !== "read" && recipient.status !== "opened")) return;
    const key = recipient.status === "read" ? "toast.trackingRead" : "toast.trackingOpened";
    showToast(t(key, { email: recipient.email, subject: subjectOrNone(tracked.subject) }));
  });
  mail.on("ai:indexTurnedOff", () => {
    showToast(t("ai.indexTurnedOff"));
    mail.settings.get().then(get().applySettings, get().showFailure);
  });
  mail.on("reports:changed", (reports) => set({ reports }));
  mail.on("reports:sent", ({ number }) => showToast(t("report.sentToast", { number })));
}

/** Stores the progress of the first sorting, and reports its result once, unless its screen does. */
export function handleSortingState(state: SortingState, set: SetStore, get: GetStore): void {
  const before = get().sorting;
  set({ sorting: state });
  const wasAnnounced = before?.phase === "done" && before.summary !== null;
  if (!state.summary || state.screen || wasAnnounced) return;
  if (state.summary.total > 0) {
    get().showToast(sortSummary(state.summary, get().settings));
  }
  void mail.sorting.ack();
}
