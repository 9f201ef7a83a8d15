/** The domain of the Message-IDs that the program generates; the legacy product's domain is still recognised. */
export const ID_DOMAIN = "nuvelomail";
const LEGACY_ID_DOMAIN = "zm47mail";

const DRAFT_MESSAGE_ID = new RegExp(`^<?draft-(.+)@(?:${ID_DOMAIN}|${LEGACY_ID_DOMAIN})>?$`);

/** The Message-ID of the copy that the server keeps of a draft. */
export function draftMessageId(draftId: string): string {
  return `draft-${draftId}@${ID_DOMAIN}`;
}

/** The same, together with the form that earlier versions wrote. */
export function draftMessageIds(draftId: string): [string, string] {
  return [draftMessageId(draftId), `draft-${draftId}@${LEGACY_ID_DOMAIN}`];
}

export function draftIdFromMessageId(messageId: string | null | undefined): string | undefined {
  return DRAFT_MESSAGE_ID.exec(messageId ?? "")?.[1];
}
