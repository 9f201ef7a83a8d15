import type { MailMove } from "../../common/records/bulk";
import { type InboxCategory, isInboxCategory } from "../../common/records/categories";
import type { EmailAddress, MessageSummary } from "../../common/records/messages";
import type { Rule, RuleAction, RuleCondition } from "../../common/records/rules";

interface RuleInput {
  message: MessageSummary;
  bodyText: string | null;
}

/** The combined effect of all rules on one message. */
interface MessagePlan {
  flags: { seen?: true; flagged?: true };
  labels: Set<string>;
  /** The first rule that moves it, or puts it in a tab, wins. */
  move?: MailMove;
  moveRuleName?: string;
  category?: InboxCategory;
  categoryRuleName?: string;
}

/** By message id; mail that no rule matched is not in it. */
export type RulePlan = Map<string, MessagePlan>;

const addressText = ({ name, email }: EmailAddress) => `${name} ${email}`;

export function matchesCondition({ field, value }: RuleCondition, { message, bodyText }: RuleInput): boolean {
  if (field === "hasAttachment") return message.hasAttachments;
  const texts = {
    from: () => (message.from ? addressText(message.from) : ""),
    to: () => [...message.to, ...message.cc].map(addressText).join(" "),
    subject: () => message.subject,
    body: () => bodyText ?? message.snippet,
  };
  const wanted = value.trim().toLowerCase();
  return wanted !== "" && texts[field]().toLowerCase().includes(wanted);
}

function matches({ match, conditions }: Rule, input: RuleInput): boolean {
  const holds = (condition: RuleCondition) => matchesCondition(condition, input);
  return match === "any" ? conditions.some(holds) : conditions.every(holds);
}

/** Those of an account's rules that can have any effect. */
export const runnableRules = (rules: readonly Rule[]): Rule[] =>
  rules.filter(({ enabled, conditions, actions }) => enabled && conditions.length > 0 && actions.length > 0);

export function planRules(rules: readonly Rule[], inputs: readonly RuleInput[]): RulePlan {
  const plan: RulePlan = new Map();
  for (const input of inputs) {
    for (const rule of rules) {
      if (!matches(rule, input)) continue;
      const messagePlan = plan.get(input.message.id) ?? { flags: {}, labels: new Set() };
      plan.set(input.message.id, messagePlan);
      for (const action of rule.actions) addAction(messagePlan, action, rule.name);
    }
  }
  return plan;
}

function addAction(
  plan: MessagePlan,
  { kind, folderId, labelId, category }: RuleAction,
  ruleName: string,
): void {
  switch (kind) {
    case "markRead":
      plan.flags.seen = true;
      break;
    case "star":
      plan.flags.flagged = true;
      break;
    case "applyLabel":
      if (labelId) plan.labels.add(labelId);
      break;
    case "setCategory":
      if (plan.category || !isInboxCategory(category)) break;
      plan.category = category;
      plan.categoryRuleName = ruleName;
      break;
    case "move":
      if (folderId) setMove(plan, { kind, folderId }, ruleName);
      break;
    case "archive":
      setMove(plan, { kind }, ruleName);
      break;
    case "delete":
      setMove(plan, { kind: "trash" }, ruleName);
      break;
    case "markSpam":
      setMove(plan, { kind: "spam" }, ruleName);
  }
}

function setMove(plan: MessagePlan, move: MailMove, ruleName: string): void {
  if (plan.move) return;
  plan.move = move;
  plan.moveRuleName = ruleName;
}
