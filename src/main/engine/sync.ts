import type { Handlers } from "../../bridge/contract";
import type { EngineContext } from "./context";

export function syncGroup({ store, workers, statuses }: EngineContext) {
  return {
    async now(accountId?) {
      const worker = accountId ? workers.get(accountId) : null;
      const asked = accountId ? (worker ? [worker] : []) : [...workers.values()];
      await Promise.all(asked.map((each) => each.syncNow()));
    },
    status: () =>
      Object.fromEntries(
        store.listAccounts().map(({ id, lastSyncAt, lastSyncError }) => {
          const unseen = { syncing: false, error: lastSyncError, pending: store.countOutbox(id), lastSyncAt };
          return [id, statuses.get(id) ?? unseen];
        }),
      ),
  } satisfies Handlers["sync"];
}
