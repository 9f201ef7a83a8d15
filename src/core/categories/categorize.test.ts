import { describe, expect, test } from "vitest";
import type { HeaderMap } from "../../common/records/categories";
import { type CategoryContext, type CategoryInput, categorize } from "./categorize";
import { gmailCategoryFromLabels, parseHeaderFields } from "./headers";

const decide = (
  email: string,
  subject: string,
  headers: HeaderMap | null,
  rest: Partial<CategoryInput> = {},
  context: CategoryContext = {},
) => {
  const input = { from: { name: "", email }, subject, headers, flagged: false, answered: false, ...rest };
  const { category, source, reason } = categorize(input, context);
  return `${category} ${source} ${reason}`;
};

const unsubscribe = { "list-unsubscribe": "<https://shop.example/u>" };
const list = { "list-id": "<talk.example>" };

describe("content", () => {
  test.each<[string, string, HeaderMap | null, string]>([
    ["ann@shop.example", "Hello", null, "primary guess person"],
    ["ann@shop.example", "Hello", {}, "primary auto person"],
    ["billing@shop.example", "Hello", {}, "primary auto person"],
    ["billing@shop.example", "Your invoice", {}, "updates auto updates:5>=0"],
    ["news@shop.example", "30% off", unsubscribe, "promotions auto promo:5>0"],
    ["team@shop.example", "Your invoice", unsubscribe, "updates auto updates:3>=3"],
    ["ann@shop.example", "Hello", { precedence: "Bulk" }, "promotions auto promo:2"],
    ["ann@shop.example", "Hello", { "auto-submitted": "auto-replied" }, "primary auto weak-signals"],
    ["ann@shop.example", "Hello", { "auto-submitted": " No " }, "primary auto person"],
    ["ann@shop.example", "Hello", list, "primary auto weak-signals"],
    ["ann@shop.example", "Updated terms", list, "updates auto updates:4>=0"],
    ["ann@shop.example", "Hi", { "list-id": "<a.lists.shop.example>" }, "forums auto mailing-list"],
    [
      "ann@shop.example",
      "Hi",
      { ...list, "list-post": "<mailto:a@b>", "x-campaign": "1" },
      "promotions auto promo:3>1",
    ],
    ["info@mail.facebook.com", "Ann wrote", {}, "social auto social-domain"],
    ["info@facebook.com", "Your verification code", {}, "updates auto social-security"],
    ["info@facebook.com", "A code for you", {}, "social auto social-domain"],
    ["no address", "Sales, orders and promotions", { precedence: "list" }, "promotions auto promo:2"],
  ])("%s: %s", (email, subject, headers, expected) => {
    expect(decide(email, subject, headers)).toBe(expected);
  });
});

test("the user's actions take precedence over the mail's content", () => {
  const from = (rest: Partial<CategoryInput>, context: CategoryContext = {}) =>
    decide("a@shop.example", "30% off", unsubscribe, rest, context);
  const all = { flagged: true, answered: true, gmailCategory: "social" } as const;
  expect(from(all, { override: () => "forums" })).toBe("forums sender override");
  expect(from(all)).toBe("primary auto starred");
  expect(from({ answered: true })).toBe("primary auto answered");
  expect(from({}, { threadEngaged: true })).toBe("primary auto thread-replied");
  expect(from({}, { ownAddresses: new Set(["a@shop.example"]) })).toBe("primary auto own-address");
  expect(from({ gmailCategory: "social" }, { isCorrespondent: () => true })).toBe(
    "primary auto correspondent",
  );
  expect(from({ gmailCategory: "primary" })).toBe("primary gmail gmail-category");
});

test("headers are read from their raw block", () => {
  expect(
    parseHeaderFields("A: one\r\n\t two\r\nno field\r\nb c: x\r\nA:\r\na: three\n__proto__: x\n\n"),
  ).toEqual(
    Object.fromEntries([
      ["a", "one two, , three"],
      ["__proto__", "x"],
    ]),
  );
  expect(gmailCategoryFromLabels("Inbox, \\\\Category_Promotions")).toBe("promotions");
  expect(gmailCategoryFromLabels("categories, category x")).toBeNull();
});
