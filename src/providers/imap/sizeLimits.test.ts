import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { aMailStore } from "../../../test/fixtures/mailStore";
import { anAccount } from "../../../test/fixtures/records";
import { resolveSizeLimit, SizeLimits } from "./sizeLimits";

const MB = 1_048_576;
beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

it("trusts servers, except those known to announce too high a limit", () => {
  const limitOf = (email: string, advertised: number | null) => {
    const { bytes, source } = resolveSizeLimit({ provider: "imap", email, smtpHost: null }, advertised);
    return `${bytes / MB} ${source}`;
  };
  expect(limitOf("a@outlook.com", 150 * MB)).toBe("20 provider");
  expect(limitOf("a@gmail.com", 35 * MB)).toBe("35 server");
  expect(limitOf("a@example.net", null)).toBe("25 estimated");
});

it("answers at once and asks the server only now and then", async () => {
  const { db } = aMailStore();
  const told: number[] = [];
  const probe = vi.fn(async () => 10 * MB);
  const smtp = { host: "mail.example.org", port: 587, secure: false };
  const limits = new SizeLimits(
    db,
    () => smtp,
    (_, { bytes }) => told.push(bytes / MB),
    probe,
  );
  const passed = (ms: number) => vi.advanceTimersByTimeAsync(ms);

  probe.mockRejectedValueOnce(new Error("away"));
  expect(limits.get("me")?.source).toBe("estimated");
  await passed(5 * 60_000);
  limits.get("me");
  expect(probe).toHaveBeenCalledTimes(1);
  await passed(6 * 60_000);
  limits.get("me");
  await passed(0);
  expect(limits.get("me")).toMatchObject({ bytes: 10 * MB, source: "server", domain: "example.org" });
  await Promise.all([limits.refresh("me"), limits.refresh("me")]);
  expect(probe).toHaveBeenCalledTimes(3);
  expect(told).toEqual([10]);
  expect(limits.get("nobody")).toBeNull();
  expect(limits.resolve(anAccount("me"), null).provider).toBeNull();
});
