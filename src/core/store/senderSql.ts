/** The lower-cased sender address of a row of `messages`; an index lists it, so use exactly this text. */
export const SENDER_EMAIL =
  "CASE WHEN json_valid(from_json) THEN lower(json_extract(from_json, '$.email')) END";

/**
 * The messages whose sender contains the words of an address or domain in order, from the full-text index.
 * "x.org" also matches "a@x.org.uk", so the address itself must still be compared.
 */
export const ROWIDS_BY_SENDER_WORDS =
  "SELECT rowid FROM messages_fts WHERE messages_fts MATCH 'sender : ' || ?";

export const toFtsPhrase = (text: string): string => `"${text.replaceAll('"', '""')}"`;
