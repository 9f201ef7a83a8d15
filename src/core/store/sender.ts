/** The lower-cased sender address of a row of `messages`; an index lists it, so use exactly this text. */
export const SENDER = "CASE WHEN json_valid(from_json) THEN lower(json_extract(from_json, '$.email')) END";
