import { expect, test } from "vitest";
import { findSignInCode } from "./signInCode";

const awayBy = (letters: number) => `Your code is: ${"x".repeat(letters - 6)} 551234`;

test.each([
  ["Your verification code is 123456", "123456"],
  ["Your code is 2024", undefined],
  ["Your code is 2100", "2100"],
  ["Your code is 1111", "1111"],
  ["Your code is 111111", undefined],
  ["Your code is 123 456", "123456"],
  ["Your code is 123-456", "123456"],
  ["Your code is 123456789", undefined],
  ["Your code is AB12CD", "AB12CD"],
  ["Your code is ab12cd", undefined],
  ["Your code is ABCDEF", undefined],
  ["G-482913 is your verification code", "482913"],
  ["Your OTP is $1234", undefined],
  ["Your code is 1234 THB", undefined],
  ["Your code is 1234%", undefined],
  ["Call 081 234 5678 for your code", undefined],
  [awayBy(80), "551234"],
  [awayBy(81), undefined],
  ["Order shipped today. Your code is 551234", undefined],
  ["Order shipped today, thanks. Your code is 551234", "551234"],
  ["Ticket 482913 your code 551234", undefined],
  ["รหัส OTP ของคุณคือ 482913", "482913"],
  ["Your invoice 482913", undefined],
])("%s", (subject, code) => {
  expect(findSignInCode({ subject })?.code).toBe(code);
});

test("keywords in the subject count for the start of the text", () => {
  const text = "482913 expires in 10 minutes";
  expect(findSignInCode({ subject: "Your code", text })).toEqual({ code: "482913", in: "text" });
  expect(findSignInCode({ subject: "Sign in", text: "Use 482913 to continue" })).toBeNull();
});
