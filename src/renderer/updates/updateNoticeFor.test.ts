import { expect, test } from "vitest";
import type { UpdateStatus } from "../../common/records/updates";
import { updateNoticeFor } from "./updateNoticeFor";

const status = (state: UpdateStatus["state"], more: Partial<UpdateStatus> = {}) =>
  ({ state, version: null, progress: null, auto: false, ...more }) as UpdateStatus;

test.each([
  ["a new version", status("available", { version: "2" }), {}, { kind: "available", version: "2" }],
  ["a dismissed one", status("available", { version: "2" }), { available: "2" }, null],
  [
    "one dismissed and then downloaded",
    status("downloaded"),
    { available: "2" },
    { kind: "downloaded", version: "2" },
  ],
  [
    "too much progress",
    status("downloading", { progress: 130 }),
    {},
    { kind: "downloading", version: "2", progress: 100 },
  ],
  ["an automatic download", status("downloading", { auto: true }), {}, null],
  ["a failed download", status("error"), {}, { kind: "failed", version: "2" }],
  ["a failed automatic download", status("error", { auto: true }), {}, null],
])("%s", (_, given, dismissed, notice) => {
  expect(updateNoticeFor(given, dismissed, "2")).toEqual(notice);
});
