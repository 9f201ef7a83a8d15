import { expect, it } from "vitest";
import { isSameMail } from "./mailTraits";

it("finds a mail by its traits even if the server's list has its subject in an old charset", () => {
  const traits = { messageId: null, size: 1, date: "2026-01-01T00:00:00.000Z" };
  const stored = { ...traits, subject: "會議功能 2" };
  // In Big5, the second byte of some letters is that of an ASCII letter.
  const big5 = Buffer.from("b77cc4b3a55cafe02032", "hex");
  expect(isSameMail(stored, { ...traits, subject: big5.toString() })).toBe(true);
  expect(isSameMail(stored, { ...traits, subject: big5.toString().replace("2", "3") })).toBe(false);
});
