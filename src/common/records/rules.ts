import type { InboxCategory } from "./categories";

const RULE_FIELDS = ["from", "to", "subject", "body", "hasAttachment"] as const;
export type RuleField = (typeof RULE_FIELDS)[number];

export interface RuleCondition {
  field: RuleField;
  value: string;
}

const RULE_ACTION_KINDS = [
  "markRead",
  "star",
  "move",
  "archive",
  "delete",
  "markSpam",
  "applyLabel",
  "setCategory",
] as const;
export type RuleActionKind = (typeof RULE_ACTION_KINDS)[number];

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
