import type { Handlers } from "../../bridge/contract";
import { classifyAccountError, errorDetail, errorTag } from "../../common/accountErrors";
import { cleanShortName, nextAccountColor } from "../../common/accountLook";
import { errorFields, firstLine } from "../../common/errors";
import type { Account, Identity, ServerSettings } from "../../common/records/accounts";
import type { AccountInput, AccountPatch } from "../../common/records/requests";
import type { AccountTestResult } from "../../common/records/sync";
import { newId, nowIso } from "../../core/ids";
import { discover } from "../../providers/imap/discover";
import { ImapSmtpProvider } from "../../providers/imap/imapSmtpProvider";
import { isConfigured, type OAuthTokens, runOAuth } from "../../providers/imap/oauth";
import { verifySmtp } from "../../providers/imap/smtp";
import type { Credentials } from "../../providers/mailProvider";
import { type EngineContext, inBackground } from "./context";
import { serversOf } from "./credentials";
import { startWorker } from "./workers";

const TEST_LIMIT_MS = 30_000;

const contactsSecretRef = (accountId: string) => `account:${accountId}.contacts`;
const sameAddress = (one: string, other: string) => one.toLowerCase() === other.toLowerCase();

export function accountsGroup(context: EngineContext) {
  const { store, secrets, emit, workers } = context;

  const add = (input: AccountInput): Account => {
    const accounts = store.listAccounts();
    if (accounts.some(({ email }) => sameAddress(email, input.email))) {
      throw new Error(`${errorTag("duplicate")} That account is already added.`);
    }
    const account = newAccount(input, accounts);
    if (input.oauth) {
      const tokens: OAuthTokens = { ...input.oauth, email: input.email };
      secrets.setJson(account.secretRef, tokens);
    } else {
      secrets.set(account.secretRef, input.password ?? "");
    }
    store.upsertAccount(account);
    emit("accounts:changed", {});
    inBackground(() => startWorker(context, account));
    context.tell("accountAdded", account);
    return account;
  };

  return {
    list: () => store.listAccounts(),
    discover: (email) => discover(email),
    test: (input) => testAccount(input, context.deps.desktop.isOnline),
    oauthAvailable: () => ({ gmail: isConfigured("gmail"), microsoft: isConfigured("microsoft") }),
    add,

    async oauth(provider) {
      if (!isConfigured(provider)) {
        const name = provider === "gmail" ? "Google" : "Microsoft";
        throw new Error(
          `${errorTag("oauth-unavailable")} ${name} sign-in needs an OAuth client id on this build. ` +
            "Add the account with IMAP + an app password for now.",
        );
      }
      const { email, accessToken, refreshToken, expiresAt } = await runOAuth(
        provider,
        context.deps.desktop.openAddress,
      );
      const oauth = { accessToken, refreshToken, expiresAt };
      return add({ email, displayName: email, provider, oauth });
    },

    update(id, patch) {
      const stored = store.getAccount(id);
      if (!stored) throw new Error("Account not found");
      const account = updatedAccount(stored, patch);
      store.upsertAccount(account);
      emit("accounts:changed", {});
      return account;
    },

    async remove(id) {
      const worker = workers.get(id);
      workers.delete(id);
      await worker?.stop().catch(() => {});
      const account = store.getAccount(id);
      if (account) {
        secrets.delete(account.secretRef);
        secrets.delete(contactsSecretRef(id));
        await store.clearMail({ accountId: id });
        store.deleteAccount(id);
      }
      context.statuses.delete(id);
      context.tell("accountRemoved", id);
      emit("accounts:changed", {});
    },
  } satisfies Handlers["accounts"];
}

/** Pictures in this sender's mail are shown from now on. */
export function trustSender({ store, emit }: EngineContext, accountId: string, email: string): void {
  const account = store.getAccount(accountId);
  if (!account) return;
  const sender = email.toLowerCase();
  if (!account.trustedSenders.includes(sender)) {
    store.upsertAccount({ ...account, trustedSenders: [...account.trustedSenders, sender] });
  }
  emit("accounts:changed", {});
}

function newAccount(input: AccountInput, existing: readonly Account[]): Account {
  const id = newId();
  const own = input.provider === "imap" ? { imap: input.imap, smtp: input.smtp } : {};
  return {
    id,
    provider: input.provider,
    email: input.email,
    displayName: input.displayName || input.email,
    authKind: input.oauth ? "oauth" : "password",
    ...(own.imap && { imap: own.imap }),
    ...(own.smtp && { smtp: own.smtp }),
    secretRef: `account:${id}`,
    identities: [{ email: input.email, name: input.displayName ?? "", signatureHtml: "", isDefault: true }],
    tracking: { enabled: true, pixel: true, links: true, mdn: true, disclosure: false },
    trustedSenders: [],
    color: nextAccountColor(existing.map(({ color }) => color)),
    shortName: "",
    position: existing.length,
    createdAt: nowIso(),
    lastSyncAt: null,
    lastSyncError: null,
  };
}

function updatedAccount(stored: Account, patch: AccountPatch): Account {
  const account: Account = { ...stored, ...patch, id: stored.id, secretRef: stored.secretRef };
  if (patch.shortName !== undefined) account.shortName = cleanShortName(patch.shortName);
  if (!/^#[\da-f]{6}$/i.test(account.color)) account.color = stored.color;
  account.identities = tidyIdentities(account);
  return account;
}

/** The account's own address is always among its identities, and exactly one of them is the default. */
function tidyIdentities({ email, displayName, identities }: Account): Identity[] {
  const ownIn = (list: Identity[]) => list.find((identity) => sameAddress(identity.email, email));
  const own: Identity = { email, name: displayName, signatureHtml: "", isDefault: false };
  const all = ownIn(identities) ? identities : [own, ...identities];
  const standard = all.find(({ isDefault }) => isDefault) ?? ownIn(all);
  return all.map((identity) => ({ ...identity, isDefault: identity === standard }));
}

/** Where and how an account that is not stored yet signs in. */
function settingsFromInput(input: AccountInput): {
  imap: ServerSettings;
  smtp: ServerSettings;
  creds: Credentials;
} {
  const { imap, smtp } = serversOf(input);
  if (!imap || !smtp) throw new Error("Server settings are required");
  const user = input.email;
  const creds: Credentials = input.oauth
    ? { kind: "oauth", user, ...input.oauth }
    : { kind: "password", user, password: input.password ?? "" };
  return { imap, smtp, creds };
}

async function testAccount(input: AccountInput, isOnline: () => boolean): Promise<AccountTestResult> {
  let stage: "imap" | "smtp" = "imap";
  let provider: ImapSmtpProvider | null = null;
  let timer: NodeJS.Timeout | undefined;

  const attempt = async () => {
    const { imap, smtp, creds } = settingsFromInput(input);
    provider = new ImapSmtpProvider(imap, smtp, creds);
    await provider.connect();
    await provider.listFolders();
    await provider.disconnect();
    stage = "smtp";
    await verifySmtp(smtp, creds);
  };
  const timeLimit = new Promise<never>((_, reject) => {
    const error = Object.assign(new Error("Connection timed out"), { code: "ETIMEDOUT" });
    timer = setTimeout(() => reject(error), TEST_LIMIT_MS);
  });

  try {
    await Promise.race([attempt(), timeLimit]);
    return { ok: true, error: null, code: null, stage: null };
  } catch (error) {
    (provider as ImapSmtpProvider | null)?.disconnect().catch(() => {});
    const code = classifyAccountError(error);
    const offline = ["host", "timeout", "unknown"].includes(code) && !isOnline();
    // The server's own words say more than that its command failed.
    const detail = firstLine(errorFields(error).responseText) || errorDetail(error);
    return { ok: false, error: detail, code: offline ? "offline" : code, stage };
  } finally {
    clearTimeout(timer);
  }
}
