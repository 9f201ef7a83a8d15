import { expect, it } from "vitest";
import { classifySendError, sizeRejection } from "./sendErrors";

const failure = (message: string, fields = {}) => Object.assign(new Error(message), fields);

it.each([
  [
    "Message failed",
    { responseCode: 552, response: "552 5.3.4 Message size exceeds fixed limit" },
    "too-big",
  ],
  ["Message failed", { responseCode: 552, response: "552 5.2.2 mailbox full" }, "rejected"],
  ["Message size larger than allowed 1048576", { code: "EMESSAGE" }, "too-big"],
  ["[nuvelo:too-big] x", { responseCode: 250 }, "too-big"],
  ["Recipient failed", { responseCode: 550, response: "550 5.1.1 No such user" }, "rejected"],
  ["No recipients", { code: "EENVELOPE", response: "554 no" }, "rejected"],
  ["No recipients", { code: "EENVELOPE", response: "450 later" }, "unknown"],
  ['Invalid recipient "<a@b.c"', { code: "EENVELOPE" }, "rejected"],
  [
    "Can't send mail",
    { code: "EENVELOPE", responseCode: 450, response: "450 4.2.0 Greylisted, try again in 540 seconds" },
    "unknown",
  ],
  ["Sign-in", { responseCode: 535, response: "535 5.7.8 bad" }, "auth"],
  ["Busy", { responseCode: 421, response: "421 busy" }, "unknown"],
])("classifies %s %o as %s", (message, fields, verdict) => {
  expect(classifySendError(failure(message, fields))).toBe(verdict);
});

it("reads the limit from a server's reply", () => {
  const limitIn = (text: string) => sizeRejection(failure(text, { responseCode: 552 }))?.limitBytes;
  expect(limitIn("Too large, the limit is 26214400 bytes")).toBe(26_214_400);
  expect(limitIn("Size larger than allowed 1048576")).toBe(1_048_576);
  expect(limitIn("Over the limit 1000")).toBeNull();
  expect(sizeRejection(failure("No such user", { responseCode: 550 }))).toBeNull();
});
