/** The lower-cased sender address of a row of `messages`; an index lists it, so use exactly this text. */
export const SENDER = "CASE WHEN json_valid(from_json) THEN lower(json_extract(from_json, '$.email')) END";

/**
 * The messages whose sender has the words of an address or domain in their order, from the full-text index. Those of
 * "x.org" are also in "a@x.org.uk", so the address itself is still to be compared.
 */
export const SENDER_HOLDS = "SELECT rowid FROM messages_fts WHERE messages_fts MATCH 'sender : ' || ?";

export const phrase = (text: string): string => `"${text.replaceAll('"', '""')}"`;
