import { expect, test } from "vitest";
import { aFolder, anEnvelope } from "../../../test/fixtures/records";
import type { Rule, RuleCondition } from "../../common/records/rules";
import { matchesCondition, planRules, runnableRules } from "./plan";

const message = anEnvelope(aFolder("me", "inbox"), 1, {
  id: "one",
  subject: "Invoice 12",
  from: { name: "Example Shop", email: "shop@mail.test" },
  cc: [{ name: "Ben", email: "ben@mail.test" }],
  snippet: "first lines",
  hasAttachments: true,
});

const aRule = (changes: Partial<Rule>): Rule => ({
  id: "rule",
  accountId: null,
  name: "Rule",
  enabled: true,
  match: "all",
  conditions: [{ field: "subject", value: "invoice" }],
  actions: [{ kind: "star" }],
  position: 0,
  createdAt: "",
  ...changes,
});

test.each<[RuleCondition, string | null, boolean]>([
  [{ field: "from", value: " EXAMPLE " }, null, true],
  [{ field: "to", value: "ben@" }, null, true],
  [{ field: "subject", value: "  " }, null, false],
  [{ field: "body", value: "first" }, null, true],
  [{ field: "body", value: "first" }, "the whole text", false],
  [{ field: "hasAttachment", value: "" }, null, true],
])("%j in %s: %s", (condition, bodyText, expected) => {
  expect(matchesCondition(condition, { message, bodyText })).toBe(expected);
});

test("every matching rule adds to the plan; the first move and the first tab win", () => {
  const rules = [
    aRule({ name: "A", actions: [{ kind: "star" }, { kind: "move" }, { kind: "move", folderId: "bills" }] }),
    aRule({ name: "B", actions: [{ kind: "markRead" }, { kind: "archive" }] }),
    aRule({ name: "C", actions: [{ kind: "setCategory", category: "updates" }, { kind: "applyLabel" }] }),
    aRule({ name: "D", conditions: [{ field: "from", value: "nobody" }], actions: [{ kind: "delete" }] }),
  ];
  expect(planRules(rules, [{ message, bodyText: null }]).get("one")).toEqual({
    flags: { seen: true, flagged: true },
    labels: new Set(),
    move: { kind: "move", folderId: "bills" },
    moveRuleName: "A",
    category: "updates",
    categoryRuleName: "C",
  });
});

test("a blank condition fails a match-all rule, but not a match-any rule", () => {
  const conditions: RuleCondition[] = [
    { field: "subject", value: "invoice" },
    { field: "from", value: " " },
  ];
  const count = (match: Rule["match"]) =>
    planRules([aRule({ match, conditions })], [{ message, bodyText: null }]).size;
  expect([count("all"), count("any")]).toEqual([0, 1]);
  expect(
    runnableRules([aRule({ enabled: false }), aRule({ conditions: [] }), aRule({ actions: [] })]),
  ).toEqual([]);
});
