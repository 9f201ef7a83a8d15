import type { Rule, RuleAction, RuleCondition } from "../../common/records/rules";
import type { OrderedTable } from "../store/orderedRows";
import { bool, boolToInt, json, nullableStr, num, parse, str } from "../store/rows";

/** In the order in which they run. */
export const RULE_TABLE: OrderedTable<Rule> = {
  name: "rules",
  tieBreaker: "created_at",
  writeOnce: ["created_at"],
  toRecord: (row) => ({
    id: str(row.id),
    accountId: nullableStr(row.account_id),
    name: str(row.name),
    enabled: bool(row.enabled),
    match: row.match === "any" ? "any" : "all",
    conditions: parse<RuleCondition[]>(row.conditions_json, []),
    actions: parse<RuleAction[]>(row.actions_json, []),
    position: num(row.position),
    createdAt: str(row.created_at),
  }),
  toRow: (rule) => ({
    id: rule.id,
    account_id: rule.accountId,
    name: rule.name,
    enabled: boolToInt(rule.enabled),
    match: rule.match,
    conditions_json: json(rule.conditions),
    actions_json: json(rule.actions),
    position: rule.position,
    created_at: rule.createdAt,
  }),
};
