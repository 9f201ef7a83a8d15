import { intlTag } from "../../common/i18n/translator";
import type { SortingState } from "../../common/records/categories";
import { formatNumber } from "../format/numbers";
import { currentLocale, t } from "../i18n/t";
import { isLockedError } from "./explainError";
import { autoMoveNotices } from "./movedMail";
import { followSending } from "./sendingEvents";
import { tellAwake } from "./snoozing";
import { UNIFIED_INBOX } from "./state";
import type { GetStore, SetStore } from "./store";
import { sortSummary } from "./tabs";
import { isSearch, messageRole } from "./views";

const RELOAD_MS = 300;

/** Keeps the store up to date with the core's events for the lifetime of the page. */
export function listenToCore(set: SetStore, get: GetStore): void {
  const reloadSoon = debounced(() => void get().loadMessages());
  followMailbox(set, get, reloadSoon);
  followSending(get);
  followNews(set, get);
  const followWaiting = followRequests(set, get);
  mail.on("lock:changed", ({ locked }) => {
    set({ locked });
    if (locked) return;
    followWaiting();
    if (!get().booted) return;
    catchUp(set, get);
    reloadSoon();
  });
}

function debounced(run: () => void): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  return () => {
    clearTimeout(timer);
    timer = setTimeout(run, RELOAD_MS);
  };
}

/** Handles the events that affect the lists and the sidebar. */
function followMailbox(set: SetStore, get: GetStore, reloadSoon: () => void): void {
  const folderReloads = new Map<string, () => void>();
  const refreshFoldersSoon = (accountId: string) => {
    const refresh = () => {
      void get().refreshFolders(accountId);
      void get().refreshKnown();
    };
    const reload = folderReloads.get(accountId) ?? debounced(refresh);
    folderReloads.set(accountId, reload);
    reload();
  };

  /** Labels have unread counts too. These span all accounts, so one refresh covers them all. */
  const refreshLabelsSoon = debounced(() => {
    if (get().labels.length > 0) void get().refreshLabels();
  });

  mail.on("messages:changed", ({ accountId, folderId }) => {
    refreshFoldersSoon(accountId);
    refreshLabelsSoon();
    const { view, folders } = get();
    if (isSearch(view)) return;
    // A new reply in Sent clears the original's "needs reply" mark, whichever folder that is in.
    const isSent = messageRole({ accountId, folderId }, folders) === "sent";
    if (view.kind !== "folder" || view.folderId === folderId || isSent) reloadSoon();
  });
  mail.on("ai:labels", () => {
    if (get().view.kind === "priority") reloadSoon();
  });
  mail.on("folders:changed", ({ accountId }) => void get().refreshFolders(accountId));
  mail.on("labels:changed", () => void get().refreshLabels());
  mail.on("accounts:changed", () => {
    void get().refreshAccounts();
    void get().refreshAutoDelete();
  });
  mail.on("cleanup:changed", () => void get().refreshAutoDelete());
  mail.on("sync:status", ({ accountId, status }) => {
    set(({ syncStatus }) => ({ syncStatus: { ...syncStatus, [accountId]: status } }));
  });
  mail.on("sorting:status", (state) => followSorting(state, set, get));
  mail.on("bulk:progress", (progress) => get().onBulkProgress(progress));
}

function followSorting(state: SortingState, set: SetStore, get: GetStore): void {
  const before = get().sorting;
  set({ sorting: state });
  const announced = before?.phase === "done" && before.summary !== null;
  if (!state.summary || state.screen || announced) return;
  if (state.summary.total > 0) {
    get().showToast(sortSummary(state.summary, get().settings, t, intlTag(currentLocale())));
  }
  void mail.sorting.ack();
}

/** Shows short notices for things that happened in the background. */
function followNews(set: SetStore, get: GetStore): void {
  const say = (text: string) => get().showToast(text);
  const named = (subject: string) => subject || t("common.noSubject");

  mail.on("mail:moved", autoMoveNotices(set, get));
  mail.on("code:copied", () => say(t("notify.codeCopied")));
  let newMail: string | null = null;
  mail.on("newmail", ({ messages }) => {
    const [first] = messages;
    // New mail shows in the list anyway, so don't replace another notice, such as a failed send, that appears
    // nowhere else.
    if (!first || (get().toast !== null && get().toast !== newMail)) return;
    const who = first.from?.name || first.from?.email || t("toast.someone");
    const n = messages.length;
    newMail = n === 1 ? t("toast.newMailFrom", { who }) : t("toast.newMessages", { n });
    say(newMail);
  });
  mail.on("snooze:woke", ({ messages }) => {
    const [first] = messages;
    if (!first) return;
    const n = messages.length;
    const one = t("toast.backInInbox", { subject: named(first.subject) });
    tellAwake(messages, n === 1 ? one : t("toast.snoozedBack", { n }), get);
  });
  mail.on("delete:failed", ({ change, count, gaveUp }) => {
    const what = change ? (`refused.${change}` as const) : gaveUp ? "forever.gaveUp" : "forever.retrying";
    const text = t(what, { n: formatNumber(count) });
    get().showToast(text, null, "delete-failed");
    if (gaveUp) void get().loadMessages();
  });
  mail.on("tracking:changed", ({ tracked, recipient, quiet }) => {
    set((state) => ({
      tracked: { ...state.tracked, [tracked.id]: tracked },
      trackedByMessageId: new Map(state.trackedByMessageId).set(tracked.messageId, tracked),
    }));
    if (quiet || (recipient.status !== "read" && recipient.status !== "opened")) return;
    const key = recipient.status === "read" ? "toast.trackingRead" : "toast.trackingOpened";
    say(t(key, { email: recipient.email, subject: named(tracked.subject) }));
  });
  mail.on("ai:indexTurnedOff", () => {
    say(t("ai.indexTurnedOff"));
    mail.settings.get().then(get().showSettings, get().tellFailure);
  });
  mail.on("reports:changed", (reports) => set({ reports }));
  mail.on("reports:sent", ({ number }) => say(t("report.sentToast", { number })));
}

/**
 * Handles clicks on notifications. Nothing can be read while the app is locked, so the newest request waits;
 * call the returned function after unlocking to run it.
 */
function followRequests(set: SetStore, get: GetStore): () => void {
  let waiting: (() => Promise<void>) | null = null;
  const follow = async (wish: () => Promise<void>) => {
    waiting = get().locked ? wish : null;
    if (waiting) return;
    try {
      await wish();
    } catch (error) {
      if (isLockedError(error)) waiting = wish;
      else get().tellFailure(error);
    }
  };

  const openMessage = async (messageId: string) => {
    const listed = () => get().messages.some((row) => row.id === messageId);
    set({ route: "mail" });
    if (!listed()) {
      get().setView(UNIFIED_INBOX);
      await get().loadMessages();
    }
    get().setActive(messageId);
    // A message from another tab or folder is added to the list only because it is open.
    if (!listed()) await get().loadMessages();
    if (get().activeId === null) get().showToast(t("failed.messageGone"));
  };
  mail.on("notify:open", ({ messageId }) => follow(() => openMessage(messageId)));
  mail.on("draft:open", ({ draftId }) =>
    follow(async () => {
      set({ route: "mail" });
      await get().reopenDraft(draftId);
    }),
  );
  return () => {
    if (waiting) void follow(waiting);
  };
}

/** Reloads everything that missed events may have changed. */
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
