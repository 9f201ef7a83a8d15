import type { Account } from "../../common/records/accounts";
import { AccountSyncWorker } from "../../providers/imap/worker/accountSyncWorker";
import type { SyncWorkerEvents } from "../../providers/imap/worker/workerContext";
import type { EngineContext } from "../context";
import { saveAttachment } from "../mail/attachmentFiles";
import { providerFor } from "./credentials";

const SYNC = {
  prefetchBodies: 25,
  pollIntervalMs: 60_000,
  // How often the inbox is polled while the server can't push new mail.
  fallbackPollMs: 10_000,
};
const TEST_PUSH_TIMEOUT_MS = 3000;

/** Starts an account's worker, replacing any that is already running. */
export async function startWorker(context: EngineContext, account: Account): Promise<void> {
  const { store, workers, deps } = context;
  const running = workers.get(account.id);
  if (running) await running.stop().catch(() => {});

  const { fallbackPollMs, pushHeartbeatMs } = deps.testOverrides ?? {};
  const worker = new AccountSyncWorker(store, account, providerFor(context, account), eventsOf(context), {
    ...SYNC,
    ...(fallbackPollMs && { fallbackPollMs }),
    ...(pushHeartbeatMs && { pushHeartbeatMs, pushAnswerMs: TEST_PUSH_TIMEOUT_MS }),
    saveAttachment: (...attachment) => saveAttachment(context, ...attachment),
    secureMail: deps.security.unwrapHook,
    // Parses mail on a separate thread.
    ...(deps.readMail && { readMail: deps.readMail }),
  });
  workers.set(account.id, worker);
  worker.start().catch((error: Error) => {
    context.setSyncStatus(account.id, { syncing: false, error: error.message, pending: 0 });
  });
}

function eventsOf(context: EngineContext): SyncWorkerEvents {
  const { emit } = context;
  return {
    onFoldersChanged: (accountId) => emit("folders:changed", { accountId }),
    onMessagesChanged: (accountId, folderId) => emit("messages:changed", { accountId, folderId }),
    onInboxArrivals: async (accountId, messages) => {
      let left = messages;
      for (const service of context.services) {
        left = (await service.onInboxArrivals?.(accountId, left)) ?? left;
      }
    },
    // Called after all services have seen the arrivals, with those that are still to be announced.
    onNewMail: (accountId, messages) => context.notifyServices("onNewMail", accountId, messages),
    onDraftCopiesDeleted: (accountId, copies) =>
      context.notifyServices("onDraftCopiesDeleted", accountId, copies),
    onCategoryChanged: (accountId, changes) => context.notifyServices("onTabsReassigned", accountId, changes),
    onTrackingChanged: (tracked, recipient) =>
      context.notifyServices("onReadStatusChanged", tracked, recipient),
    onSent: (accountId, delivery) => context.notifyServices("onSent", accountId, delivery),
    onSendRejected: (accountId, rejection) => context.notifyServices("onSendRejected", accountId, rejection),
    onStatus: (accountId, report) => context.setSyncStatus(accountId, report),
    // Despite its name, `delete:failed` also reports moves and flag changes that failed.
    onChangeFailed: (accountId, failure) => emit("delete:failed", { accountId, ...failure }),
  };
}
