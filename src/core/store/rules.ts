import type { Rule, RuleAction, RuleCondition } from "../../common/records/rules";
import { nextPosition, reorder } from "./positions";
import { bool, flag, json, nullableStr, num, parse, type Row, str } from "./rows";
import type { Store } from "./store";

function rowToRule(row: Row): Rule {
  return {
    id: str(row.id),
    accountId: nullableStr(row.account_id),
    name: str(row.name),
    enabled: bool(row.enabled),
    match: row.match === "any" ? "any" : "all",
    conditions: parse<RuleCondition[]>(row.conditions_json, []),
    actions: parse<RuleAction[]>(row.actions_json, []),
    position: num(row.position),
    createdAt: str(row.created_at),
  };
}

/** In the order in which they run; for an account also the rules of every account. */
export function listRules(store: Store, accountId?: string): Rule[] {
  const rules = store.stmt("SELECT * FROM rules ORDER BY position, created_at").all().map(rowToRule);
  return accountId === undefined
    ? rules
    : rules.filter((rule) => rule.accountId === null || rule.accountId === accountId);
}

export function getRule(store: Store, id: string): Rule | null {
  const row = store.stmt("SELECT * FROM rules WHERE id = ?").get(id);
  return row ? rowToRule(row) : null;
}

export function saveRule(store: Store, rule: Rule): void {
  store
    .stmt(
      `INSERT INTO rules (id, account_id, name, enabled, match, conditions_json, actions_json, position,
         created_at)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)
       ON CONFLICT (id) DO UPDATE SET
         account_id = excluded.account_id, name = excluded.name, enabled = excluded.enabled,
         match = excluded.match, conditions_json = excluded.conditions_json,
         actions_json = excluded.actions_json, position = excluded.position`,
    )
    .run(
      rule.id,
      rule.accountId,
      rule.name,
      flag(rule.enabled),
      rule.match,
      json(rule.conditions),
      json(rule.actions),
      rule.position,
      rule.createdAt,
    );
}

export function deleteRule(store: Store, id: string): void {
  store.stmt("DELETE FROM rules WHERE id = ?").run(id);
}

export function reorderRules(store: Store, ids: string[]): void {
  reorder(store.db, store.stmt, "rules", ids);
}

export function nextRulePosition(store: Store): number {
  return nextPosition(store.stmt, "rules");
}
