import type { Rule } from "../../common/records/rules";

export interface RulesRequests {
  list(accountId?: string): Rule[];
  save(rule: Rule): Rule;
  delete(id: string): void;
  reorder(ids: string[]): void;
  /** Applies the rules to mail that is already in the inbox, and returns how many messages matched. */
  runNow(accountId?: string): number;
}
