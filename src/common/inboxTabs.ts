import { type InboxCategory, isInboxCategory } from "./records/categories";
import type { InboxTabSettings } from "./records/settings";

/** The inbox tab that shows a category's mail. Primary also shows categories whose own tab is hidden. */
export function listedTab(
  category: string | null | undefined,
  { tabs, categories }: InboxTabSettings,
): InboxCategory {
  return tabs && isInboxCategory(category) && categories.includes(category) ? category : "primary";
}
