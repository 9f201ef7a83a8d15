import { isDraftCopy } from "../common/draftMessageIds";
import { type FolderRole, isTrashOrSpam } from "../common/records/accounts";
import type { MessageSummary } from "../common/records/messages";

/** Which copy of a message to show, by the role of its folder: the lowest number wins. */
const PREFERENCE: Partial<Record<FolderRole, number>> = {
  inbox: 0,
  sent: 1,
  drafts: 1,
  custom: 2,
  archive: 3,
  all: 4,
};

/** Which copies of a conversation's messages to show: each message once, nothing from the bin unless opened there. */
export function visibleThread(
  messages: readonly MessageSummary[],
  roleOf: (folderId: string) => FolderRole | undefined,
  openedId: string,
): MessageSummary[] {
  const opened = messages.find((message) => message.id === openedId);
  const openedRole = opened && roleOf(opened.folderId);
  const isTrashOrSpamView = isTrashOrSpam(openedRole);

  const kept = messages.filter((message) => {
    if (message.id === openedId) return true;
    const role = roleOf(message.folderId);
    if (!isTrashOrSpamView && isTrashOrSpam(role)) return false;
    return !isDraftCopy(message) || role === "drafts" || (isTrashOrSpamView && role === openedRole);
  });

  const rank = (message: MessageSummary) =>
    message.id === openedId ? -1 : (PREFERENCE[roleOf(message.folderId) ?? "custom"] ?? 2);
  const shown = new Map<string, MessageSummary>();
  for (const message of kept) {
    if (!message.messageId) continue;
    const best = shown.get(message.messageId);
    if (!best || rank(message) < rank(best)) shown.set(message.messageId, message);
  }
  return kept.filter((message) => !message.messageId || shown.get(message.messageId) === message);
}
