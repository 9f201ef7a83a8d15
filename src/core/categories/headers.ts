import { type HeaderMap, INBOX_CATEGORIES, type InboxCategory } from "../../common/records/categories";
import { parse } from "../store/rows";

/** Fetched with every envelope, so that a tab can be decided before the body is downloaded. */
export const CATEGORY_HEADER_FIELDS = [
  "list-unsubscribe",
  "list-unsubscribe-post",
  "list-id",
  "list-post",
  "precedence",
  "auto-submitted",
  "feedback-id",
  "x-campaign",
  "x-campaignid",
  "x-mailchimp-campaign",
  "x-mc-user",
  "x-sg-eid",
  "x-mailgun-tag",
  "x-ses-outgoing",
  "x-mailer",
  "x-mailman-version",
  "x-google-group-id",
  "x-discourse-post-id",
  "x-github-reason",
  "x-gitlab-project",
  "x-linkedin-class",
  "x-facebook-notify",
  "x-gmail-labels",
  "x-auto-response-suppress",
  "x-entity-ref-id",
] as const;

/** Reads a raw header block; fields that occur more than once are joined by ", ". */
export function parseHeaderFields(raw: string | Uint8Array | null | undefined): HeaderMap {
  const text = typeof raw === "string" ? raw : new TextDecoder().decode(raw ?? undefined);
  const fields = new Map<string, string>();
  for (const line of text.replace(/\r?\n[ \t]+/g, " ").split(/\r?\n/)) {
    const colon = line.indexOf(":");
    const name = line.slice(0, Math.max(colon, 0)).trim().toLowerCase();
    if (!name || /\s/.test(name)) continue;
    const value = line.slice(colon + 1).trim();
    const earlier = fields.get(name);
    fields.set(name, earlier ? `${earlier}, ${value}` : value);
  }
  return Object.fromEntries(fields);
}

/** The headers in a column of a stored body; null if it has none. */
export function readStoredHeaders(column: unknown): HeaderMap | null {
  const headers = parse<HeaderMap | null>(column, null);
  return headers && Object.keys(headers).length > 0 ? headers : null;
}

const GMAIL_LABEL = /^\\*category[ _:](personal|primary|promotions?|social|updates?|forums?)$/;

/** The tab that Gmail itself gave a message, read from its list of labels. */
export function gmailCategoryFromLabels(labels: string | null | undefined): InboxCategory | null {
  for (const label of (labels ?? "").split(",")) {
    const [, name] = GMAIL_LABEL.exec(label.trim().toLowerCase()) ?? [];
    if (name) return name === "personal" ? "primary" : INBOX_CATEGORIES.find((tab) => tab.startsWith(name))!;
  }
  return null;
}
