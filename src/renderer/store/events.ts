import { intlTag } from "../../common/i18n/translate";
import type { SortingState } from "../../common/records/categories";
import { fmt } from "../format/numbers";
import { currentLocale, t } from "../i18n/t";
import { errorText } from "./bridgeError";
import { autoMoveNotices } from "./movedMail";
import { UNIFIED_INBOX } from "./state";
import type { GetStore, SetStore } from "./store";
import { sortSummary } from "./tabs";

const RELOAD_MS = 300;

async function openSavedDraft(draftId: string, get: GetStore): Promise<void> {
  const draft = await mail.compose.getDraft(draftId);
  if (draft) get().openCompose(draft);
}

function followSorting(state: SortingState, set: SetStore, get: GetStore): void {
  const before = get().sorting;
  set({ sorting: state });
  const announced = before?.phase === "done" && before.summary !== null;
  if (!state.summary || state.screen || announced) return;
  if (state.summary.total === 0) {
    void mail.sorting.ack();
    return;
  }
  get().showToast(sortSummary(state.summary, get().settings, t, intlTag(currentLocale())));
  void mail.sorting.ack();
}

/** Keeps the store up with everything that the core tells by itself, for as long as the page lives. */
export function listenToCore(set: SetStore, get: GetStore): void {
  let reloadTimer: ReturnType<typeof setTimeout> | undefined;
  /** The account whose last mail may still find its server out of reach. */
  let leavingFrom: string | null = null;
  const folderTimers = new Map<string, ReturnType<typeof setTimeout>>();

  const reloadSoon = () => {
    clearTimeout(reloadTimer);
    reloadTimer = setTimeout(() => void get().loadMessages(), RELOAD_MS);
  };
  const refreshFolderSoon = (accountId: string) => {
    clearTimeout(folderTimers.get(accountId));
    const refresh = () => {
      void get().refreshFolders(accountId);
      void get().refreshKnown();
    };
    folderTimers.set(accountId, setTimeout(refresh, RELOAD_MS));
  };
  const say = (text: string) => get().showToast(text);
  const named = (subject: string) => subject || t("common.noSubject");
  const openDraft = (draftId: string) => ({
    label: t("size.openDraft"),
    run: () => void openSavedDraft(draftId, get),
  });

  mail.on("lock:changed", ({ locked }) => {
    set({ locked });
    if (locked || !get().booted) return;
    catchUp(set, get);
    reloadSoon();
  });

  mail.on("labels:changed", () => void get().refreshLabels());
  mail.on("sorting:status", (state) => followSorting(state, set, get));
  mail.on("mail:moved", autoMoveNotices(set, get));
  mail.on("code:copied", () => say(t("notify.codeCopied")));
  mail.on("bulk:progress", (progress) => get().onBulkProgress(progress));

  mail.on("messages:changed", ({ accountId, folderId }) => {
    refreshFolderSoon(accountId);
    const { view } = get();
    if (view.kind === "search" || view.kind === "aisearch") return;
    if (view.kind !== "folder" || view.folderId === folderId) reloadSoon();
  });
  mail.on("ai:labels", () => {
    if (get().view.kind === "priority") reloadSoon();
  });
  mail.on("folders:changed", ({ accountId }) => void get().refreshFolders(accountId));
  mail.on("sync:status", ({ accountId, status }) => {
    set(({ syncStatus }) => ({ syncStatus: { ...syncStatus, [accountId]: status } }));
    if (accountId !== leavingFrom || status.syncing || (status.pending > 0 && !status.error)) return;
    if (status.pending > 0) say(t("toast.waiting"));
    leavingFrom = null;
  });
  mail.on("accounts:changed", () => {
    void get().refreshAccounts();
    void get().refreshAutoDelete();
  });
  mail.on("cleanup:changed", () => void get().refreshAutoDelete());

  mail.on("newmail", ({ messages }) => {
    const [first] = messages;
    if (!first) return;
    const who = first.from?.name || first.from?.email || t("toast.someone");
    say(
      messages.length === 1
        ? t("toast.newMailFrom", { who })
        : t("toast.newMessages", { n: messages.length }),
    );
  });
  mail.on("notify:open", async ({ messageId }) => {
    const listed = () => get().messages.some((row) => row.id === messageId);
    set({ route: "mail" });
    if (!listed()) {
      get().setView(UNIFIED_INBOX);
      await get().loadMessages();
    }
    get().setActive(messageId);
    // A message of another tab or folder joins the list only as the open one.
    if (!listed()) await get().loadMessages();
  });
  mail.on("send:left", ({ draftId, accountId }) => {
    // A scheduled mail can leave while somebody has opened it once more: no later change would go with it.
    get().closeCompose(draftId);
    const isCutOff = Boolean(get().syncStatus[accountId]?.error);
    say(t(isCutOff ? "toast.waiting" : "toast.sent"));
    leavingFrom = isCutOff ? null : accountId;
    void get().loadTracked();
  });
  mail.on("send:rejected", ({ draftId, subject, error }) => {
    const text =
      error.kind === "rejected"
        ? t("send.rejectedBack", { subject: named(subject), who: error.recipients?.join(", ") ?? "" })
        : t("size.backToDrafts", { subject: named(subject) });
    get().showToast(text, openDraft(draftId));
  });
  mail.on("send:partial", ({ subject, rejected }) => {
    say(t("send.partial", { subject: named(subject), who: rejected.join(", ") }));
  });
  mail.on("send:failed", ({ draftId, subject, error }) => {
    const text = t("send.failed", { subject: named(subject), error: errorText(error) });
    get().showToast(text, openDraft(draftId), "send-failed");
  });
  mail.on("delete:failed", ({ count, gaveUp }) => {
    const text = t(gaveUp ? "forever.gaveUp" : "forever.retrying", { n: fmt(count) });
    get().showToast(text, null, "delete-failed");
    if (gaveUp) void get().loadMessages();
  });
  mail.on("draft:open", ({ draftId }) => {
    set({ route: "mail" });
    void openSavedDraft(draftId, get);
  });
  mail.on("snooze:woke", ({ messages }) => {
    const [first] = messages;
    if (!first) return;
    say(
      messages.length === 1
        ? t("toast.backInInbox", { subject: named(first.subject) })
        : t("toast.snoozedBack", { n: messages.length }),
    );
  });
  mail.on("tracking:changed", ({ tracked, recipient, quiet }) => {
    set((state) => ({
      tracked: { ...state.tracked, [tracked.id]: tracked },
      trackedByMessageId: { ...state.trackedByMessageId, [tracked.messageId]: tracked },
    }));
    if (quiet || (recipient.status !== "read" && recipient.status !== "opened")) return;
    const key = recipient.status === "read" ? "toast.trackingRead" : "toast.trackingOpened";
    say(t(key, { email: recipient.email, subject: named(tracked.subject) }));
  });
  mail.on("reports:changed", (reports) => set({ reports }));
  mail.on("reports:sent", ({ number }) => say(t("report.sentToast", { number })));
}

/** Reads everything that events may have changed unseen. */
export function catchUp(set: SetStore, get: GetStore): void {
  void get().refreshAccounts();
  for (const { id } of get().accounts) void get().refreshFolders(id);
  void get().refreshLabels();
  void get().refreshAutoDelete();
  void get().refreshKnown();
  void get().loadTracked();
  void get().refreshReports();
  void mail.sorting.status().then((state) => followSorting(state, set, get));
}
