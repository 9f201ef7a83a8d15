import type { InboxCategory } from "./categories";

export type RuleField = "from" | "to" | "subject" | "body" | "hasAttachment";

export interface RuleCondition {
  field: RuleField;
  value: string;
}

export type RuleActionKind =
  "markRead" | "star" | "move" | "archive" | "delete" | "markSpam" | "applyLabel" | "setCategory";

export interface RuleAction {
  kind: RuleActionKind;
  /** For "move". */
  folderId?: string;
  /** For "applyLabel". */
  labelId?: string;
  /** For "setCategory". */
  category?: InboxCategory;
}

export interface Rule {
  id: string;
  /** Null: every account. */
  accountId: string | null;
  name: string;
  enabled: boolean;
  match: "all" | "any";
  conditions: RuleCondition[];
  actions: RuleAction[];
  position: number;
  createdAt: string;
}
