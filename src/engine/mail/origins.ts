import { groupBy } from "../../common/groupBy";
import type { MessageSummary } from "../../common/records/messages";
import { isVirtualFolder } from "../../core/mail/virtualFolders";
import type { EngineContext } from "../context";
import { idsOf } from "./affectedMail";

/** Moved messages, the folder that they left, and the folder that Undo returns them to. */
export interface Origin {
  ids: string[];
  fromFolderId: string;
  returnFolderId: string;
}

/**
 * Call before messages leave a folder. Moving the copy in a view such as "All Mail" can also take the mail out of
 * its real folder, so Undo returns it there. The copy also gets the labels of the mail in that folder.
 */
export function recordOrigins(
  context: EngineContext,
  fromFolderId: string,
  messages: MessageSummary[],
): Origin[] {
  const from = context.store.getFolder(fromFolderId);
  const groups =
    from && isVirtualFolder(from)
      ? groupBy(messages, (copy) => copyLabelsFromOriginal(context, copy) ?? fromFolderId)
      : new Map([[fromFolderId, messages]]);
  return [...groups].map(([returnFolderId, group]) => ({ ids: idsOf(group), fromFolderId, returnFolderId }));
}

/** Gives a view's copy the labels of the same mail in a real folder, and returns that folder's id. */
function copyLabelsFromOriginal({ store }: EngineContext, copy: MessageSummary): string | undefined {
  const filed = store
    .listDuplicates(copy)
    .filter(({ role }) => !isVirtualFolder({ role }) && role !== "trash" && role !== "spam");
  const original = filed.find(({ role }) => role === "inbox") ?? filed[0];
  if (original) store.labels.apply([copy.id], store.labels.forMessage(original.id));
  return original?.folderId;
}
