import { setTimeout as sleep } from "node:timers/promises";
import { Refusal } from "../../common/codedError";
import { keepNewest } from "../../common/keepNewest";
import type { FolderRole } from "../../common/records/accounts";
import type { MessageSummary } from "../../common/records/messages";
import { nowIso } from "../../core/ids";
import { isVirtualFolder } from "../../core/mail/virtualFolders";
import { processInTurns } from "../../core/turns";
import type { EngineContext } from "../context";
import { loadMessageContent } from "./content";

/** Mail that another device moves gets a new row in its new folder. This finds it. */

const LOOK_MS = 250;
const LOOK_BATCH_MIN = 10;
const REMEMBERED_MAX = 1000;
/** A copy of the mail in one of these folders was written by the user, not moved there. */
const OWN_ROLES: readonly FolderRole[] = ["sent", "drafts"];

/** Mail whose row a sync has deleted. */
export interface GoneMail {
  message: MessageSummary;
  /** Rows of the same mail that were in other folders before. They aren't where it has moved to. */
  earlierCopies: ReadonlySet<string>;
}

/** Call before a sync deletes the rows of mail: a menu or a dialog in the window may still hold their ids. */
export function rememberGone({ store, goneMail }: EngineContext, messages: readonly MessageSummary[]): void {
  for (const message of messages) {
    // Each saving of a draft replaces its copy, which `otherDevices.ts` follows.
    if (store.getFolder(message.folderId)?.role === "drafts") continue;
    const copies = store.listDuplicates(message).filter((copy) => !isVirtualFolder(copy));
    goneMail.set(message.id, { message, earlierCopies: new Set(copies.map(({ id }) => id)) });
  }
  keepNewest(goneMail, REMEMBERED_MAX);
}

export const isGone = ({ goneMail, store }: EngineContext, id: string): boolean =>
  goneMail.has(id) && !store.getMessage(id);

/** The current ids of mail that is gone from where it was; deleted mail has none. */
export async function followMoved(context: EngineContext, ids: readonly string[]): Promise<string[]> {
  const newIds = await findNewIds(
    context,
    ids.flatMap((id) => context.goneMail.get(id) ?? []),
  );
  return [...new Set(newIds.values())];
}

/** The new row of the open message; null if it was deleted. */
export async function findMoved(
  context: EngineContext,
  message: MessageSummary,
): Promise<MessageSummary | null> {
  const newIds = await findNewIds(context, [{ message, earlierCopies: new Set() }]);
  const id = newIds.get(message.id);
  if (!id) return null;
  // Loaded first, so that the window can go on with the new row without a gap.
  await loadMessageContent(context, id).catch(() => {});
  return context.store.getMessage(id);
}

/**
 * The ids of the new rows, by the old ones; deleted mail has none. The old folder can be synced long before the new one,
 * so this can take a full pass. Fails if that pass fails.
 */
async function findNewIds(
  { store, workers }: EngineContext,
  gone: readonly GoneMail[],
): Promise<Map<string, string>> {
  const newIds = new Map<string, string>();
  const look = (inVirtualFolders: boolean) =>
    processInTurns(gone, LOOK_BATCH_MIN, (batch) => {
      for (const { message, earlierCopies } of batch) {
        if (newIds.has(message.id)) continue;
        const copy = store
          .listDuplicates(message)
          .find(
            (other) =>
              isVirtualFolder(other) === inVirtualFolders &&
              !OWN_ROLES.includes(other.role) &&
              !earlierCopies.has(other.id),
          );
        if (copy) newIds.set(message.id, copy.id);
      }
    });

  const startedAt = nowIso();
  const accountIds = [...new Set(gone.map(({ message }) => message.accountId))];
  let isSynced = false;
  const passes = Promise.all(accountIds.map((id) => workers.get(id)?.syncNow())).finally(() => {
    isSynced = true;
  });
  await look(false);
  while (newIds.size < gone.length && !isSynced) {
    await Promise.race([passes, sleep(LOOK_MS)]);
    await look(false);
  }
  // Some servers archive mail by leaving it only in "All Mail".
  await look(true);
  const isUnsynced = (id: string) => {
    const account = store.getAccount(id);
    return account !== null && (account.lastSyncAt ?? "") < startedAt;
  };
  const missing = gone.filter(({ message }) => !newIds.has(message.id));
  if (missing.some(({ message }) => isUnsynced(message.accountId))) throw new Refusal("moved-elsewhere");
  return newIds;
}
