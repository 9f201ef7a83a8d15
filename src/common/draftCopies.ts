import type { FolderRole } from "./records/accounts";
import type { MessageSummary } from "./records/messages";

/** What identifiers that the program makes for itself end in; the former product's are still recognised. */
export const ID_DOMAIN = "nuvelomail";
const LEGACY_ID_DOMAIN = "zm47mail";

const DRAFT_MESSAGE_ID = new RegExp(`^<?draft-(.+)@(?:${ID_DOMAIN}|${LEGACY_ID_DOMAIN})>?$`);

/** The Message-ID of the copy that the server keeps of a draft. */
export function draftMessageId(draftId: string): string {
  return `draft-${draftId}@${ID_DOMAIN}`;
}

/** The same with the form that earlier versions wrote. */
export function draftMessageIds(draftId: string): [string, string] {
  return [draftMessageId(draftId), `draft-${draftId}@${LEGACY_ID_DOMAIN}`];
}

export function draftIdFromMessageId(messageId: string | null | undefined): string | undefined {
  return DRAFT_MESSAGE_ID.exec(messageId ?? "")?.[1];
}

export function isDraftCopy(message: Pick<MessageSummary, "flags" | "messageId">): boolean {
  return message.flags.draft || draftIdFromMessageId(message.messageId) !== undefined;
}

const PREFERENCE: Partial<Record<FolderRole, number>> = {
  inbox: 0,
  sent: 1,
  drafts: 1,
  custom: 2,
  archive: 3,
  all: 4,
};

const isBin = (role: FolderRole | undefined) => role === "trash" || role === "spam";

/** Which copies of a conversation's messages to show: each message once, nothing from the bin unless opened there. */
export function visibleThread(
  messages: readonly MessageSummary[],
  roleOf: (folderId: string) => FolderRole | undefined,
  openedId: string,
): MessageSummary[] {
  const opened = messages.find((message) => message.id === openedId);
  const openedRole = opened && roleOf(opened.folderId);
  const binView = isBin(openedRole);

  const kept = messages.filter((message) => {
    if (message.id === openedId) return true;
    const role = roleOf(message.folderId);
    if (!binView && isBin(role)) return false;
    return !isDraftCopy(message) || role === "drafts" || (binView && role === openedRole);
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
