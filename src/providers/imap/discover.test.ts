import { expect, it } from "vitest";
import { presetForAccount, presetForEmail } from "../../common/mailPresets";
import { discover } from "./discover";

it("suggests servers from the domain, its mail hosts, or a guess", async () => {
  const hosts: Record<string, string[]> = {
    "company.test": ["backup.example", "aspmx.l.google.com"],
    "fast.test": ["in1-smtp.messagingengine.com"],
  };
  const ask = (address: string) => discover(address, async (domain) => hosts[domain] ?? []);
  expect(await ask("a@GMAIL.com ")).toEqual({ provider: "gmail", confident: true });
  expect(await ask("a@company.test")).toEqual({ provider: "gmail", confident: true });
  expect((await ask("a@fast.test")).imap?.host).toBe("imap.fastmail.com");
  expect(await ask("a@unknown.test")).toEqual({
    provider: "imap",
    imap: { host: "imap.unknown.test", port: 993, secure: true },
    smtp: { host: "smtp.unknown.test", port: 587, secure: false },
    confident: false,
  });
});

it("recognises a provider by the address or the outgoing server", () => {
  const byHost = (smtpHost: string) =>
    presetForAccount({ provider: "imap", email: "a@own.test", smtpHost })?.id;
  expect(presetForEmail("a@yahoo.de")?.id).toBe("yahoo");
  expect(presetForEmail("a@own.test")).toBeNull();
  expect(byHost("SMTP.OFFICE365.COM")).toBe("outlook");
  expect(byHost("eu.smtp.office365.com")).toBe("outlook");
  expect(byHost("notsmtp.office365.com")).toBeUndefined();
});
