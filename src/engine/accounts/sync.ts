import type { EngineContext } from "../context";
import type { Feature } from "../feature";

export function syncFeature({ store, workers, syncStatuses }: EngineContext) {
  return {
    requests: {
      sync: {
        async now(accountId?) {
          const asked = [...workers].filter(([id]) => !accountId || id === accountId);
          await Promise.all(
            asked.map(async ([id, worker]) => {
              // A sign-in that was refused is tried again only after a while, unless the account is woken.
              if (syncStatuses.get(id)?.code === "auth") await worker.wake();
              await worker.syncNow();
            }),
          );
        },
        status: () =>
          Object.fromEntries(
            store.listAccounts().map(({ id, lastSyncAt, lastSyncError }) => {
              const storedStatus = {
                syncing: false,
                error: lastSyncError,
                pending: store.countOutbox(id),
                lastSyncAt,
              };
              return [id, syncStatuses.get(id) ?? storedStatus];
            }),
          ),
      },
    },
  } satisfies Feature;
}
