import { expect, test } from "vitest";
import { isBulkAddress } from "./machineMail";

test.each([
  ["ann@x.org", false],
  ["nobody", true],
  ["No.Reply@x.org", true],
  ["noreply42@x.org", true],
  ["shop+no-reply@x.org", true],
  ["casinoreply@x.org", false],
  ["bounce+a=b@x.org", true],
  ["notifications@x.org", true],
  ["notificationsteam@x.org", false],
  ["reply-0123abcd@x.org", true],
  ["abcdef012345@news.shop.org", true],
  ["abcdef012345@news.eu.shop.org", false],
  ["abcdef01234@em12.shop.org", false],
  ["a-123456@em12.shop.org", true],
])("%s", (email, expected) => expect(isBulkAddress(email)).toBe(expected));
