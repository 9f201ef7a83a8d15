import { readFileSync } from "node:fs";
import { expect, test } from "vitest";
import { Refusal } from "../../common/codedError";
import { failureNote } from "./failureNote";

const refused = (fields: object) => Object.assign(new Error("Command failed"), fields);

test.each([
  [new Refusal("letter-file-unreadable", "ผลตรวจ.numbers"), "letter-file-unreadable"],
  [new Error("Tax plan 2025.numbers could not be downloaded"), "Error: … could not be downloaded"],
  [refused({ responseText: "Mailbox doesn't exist: &DiAOMg-" }), "Error: Mailbox doesn't exist …"],
  [refused({ responseText: "No Divorce here", serverResponseCode: "TRYCREATE" }), "Error: TRYCREATE"],
  [new TypeError("fetch failed", { cause: { code: "ECONNRESET" } }), "TypeError: ECONNRESET"],
  ["550 5.1.1 <สมชาย@ตัวอย่าง.ไทย>: Recipient address rejected", "550 5.1.1 … Recipient address rejected"],
  [{ subject: "Divorce" }, "object Object"],
])("%s", (failure, wanted) => {
  expect(failureNote(failure).split("\n")[0]).toBe(wanted);
});

test("a note says where in the program the failure happened, and names no path", () => {
  let note = "";
  try {
    readFileSync("/nowhere/Divorce\n    at Secret (Secret.ts:1:1)");
  } catch (error) {
    note = failureNote(error);
  }
  expect(note).toMatch(/^Error: ENOENT\nat failureNote\.test\.ts:\d+:\d+\n/);
  expect(note).not.toMatch(/Divorce|Secret|\//);
});
