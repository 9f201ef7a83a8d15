import type { CategoryCounts, InboxCategory, SenderOverride } from "../../common/records/categories";
import type { CategoryScope } from "../../common/records/requests";

export interface CategoriesRequests {
  /** The number of unread messages in each tab. */
  counts(scope: CategoryScope): CategoryCounts;
  move(ids: string[], category: InboxCategory): void;
  /** Puts all mail from a sender in a tab, now and in future. Returns the number of existing messages. */
  always(sender: string, category: InboxCategory): number;
  overrides(): SenderOverride[];
  /** Also re-sorts the mail that the override had moved. Returns the number of those messages. */
  removeOverride(sender: string): number;
  /** The stored form of what the user typed: an address, or "@" and a domain. Null for anything else. */
  normalizeSender(sender: string): string | null;
  /** The number of messages that haven't been sorted into a tab yet. */
  pending(): number;
}
