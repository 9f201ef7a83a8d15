import type { AccountInput } from "../../src/common/records/requests";
import type { Answers, FakeCore } from "./fakeCore";
import { makeMailbox } from "./mailbox";

export function accountAnswers(core: FakeCore) {
  const { box } = core;
  return {
    accounts: {
      list: () => box.accounts,
      update: (id: string, patch: object) =>
        Object.assign(box.accounts.find((account) => account.id === id)!, patch),
      remove: (id: string) => {
        box.accounts = box.accounts.filter((account) => account.id !== id);
        core.emit("accounts:changed", {});
      },
      oauthAvailable: () => ({ gmail: false, microsoft: false }),
      discover: (email: string) => {
        const domain = email.split("@")[1];
        return {
          provider: "imap",
          imap: { host: `imap.${domain}`, port: 993, secure: true },
          smtp: { host: `smtp.${domain}`, port: 587, secure: false },
          confident: false,
        };
      },
      test: ({ password }: AccountInput) =>
        password === "wrong"
          ? { ok: false, code: "auth", error: "535 Authentication failed", stage: "imap" }
          : { ok: true, code: null, error: null, stage: null },
      add: ({ email, displayName }: AccountInput) => {
        const account = { ...makeMailbox({ accounts: 1 }).accounts[0]!, id: `a${core.nextId()}new`, email };
        box.accounts.push({ ...account, displayName: displayName ?? email });
        core.emit("accounts:changed", {});
        return account;
      },
    },
    folders: { list: (accountId: string) => box.folders.filter((f) => f.accountId === accountId) },
    sync: {
      status: () =>
        Object.fromEntries(
          box.accounts.map(({ id }) => [id, { syncing: false, error: null, pending: 0, lastSyncAt: null }]),
        ),
      now: () => {},
    },
  } satisfies Answers;
}
