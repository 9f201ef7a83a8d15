import type { CategoryCounts, InboxCategory, SenderOverride } from "../../common/records/categories";
import type { CategoryScope } from "../../common/records/requests";

export interface CategoriesRequests {
  counts(scope: CategoryScope): CategoryCounts;
  move(ids: string[], category: InboxCategory): void;
  /** Puts all mail from a sender in a tab, now and in future. Returns how many messages moved. */
  always(sender: string, category: InboxCategory): number;
  overrides(): SenderOverride[];
  removeOverride(sender: string): number;
  normalizeSender(sender: string): string | null;
  /** The number of messages that haven't been sorted into a tab yet. */
  pending(): number;
}
