import type { MessageBody, MessageSummary } from "../../common/records/messages";
import { messageIdsIn } from "../mime/messageId";
import { visibleThread } from "../visibleThread";
import { getFolder } from "./folders";
import type { MailStore } from "./mailStore";
import { getMessage, listByMessageId } from "./messages";

/** Finds the mail that a message answers, in the copy that their conversation shows. Null if it doesn't show any. */
export function findAnswered(store: MailStore, { messageId, headers }: MessageBody): MessageSummary | null {
  const message = getMessage(store, messageId);
  const answeredId = messageIdsIn([headers.references, headers["in-reply-to"]].join(" ")).at(-1);
  if (!message || !answeredId) return null;
  const copies = listByMessageId(store, message.accountId, answeredId).filter(
    ({ threadId }) => threadId === message.threadId,
  );
  const roleOf = (folderId: string) => getFolder(store, folderId)?.role;
  return visibleThread([message, ...copies], roleOf, messageId).find(({ id }) => id !== messageId) ?? null;
}
