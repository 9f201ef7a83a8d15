import { presetForAccount } from "../../common/mailPresets";
import type { Account, AuthKind, FolderRole, ProviderKind } from "../../common/records/accounts";
import type { OutboxKind } from "../../common/records/outbox";
import type { CapabilityFlags, SyncStatus } from "../../common/records/sync";
import type { EngineContext } from "../context";

/** An account's state, without anything that identifies its owner. */
export interface AccountDiagnostics {
  kind: ProviderKind;
  auth: AuthKind;
  preset: string;
  caps: CapabilityFlags | null;
  sync: SyncStatus | null;
  outbox: { kind: OutboxKind; attempts: number; lastError: string | null }[];
  folders: { total: number; roles: FolderRole[] };
}

export function diagnosticAccounts({ store, workers, syncStatuses }: EngineContext): AccountDiagnostics[] {
  return store.listAccounts().map((account) => {
    const folders = store.listFolders(account.id);
    const roles = new Set(folders.map(({ role }) => role).filter((role) => role && role !== "custom"));
    return {
      kind: account.provider,
      auth: account.authKind,
      preset: presetOf(account),
      caps: workers.get(account.id)?.capabilityFlags() ?? null,
      sync: syncStatuses.get(account.id) ?? null,
      outbox: store
        .listOutbox(account.id)
        .map(({ kind, attempts, lastError }) => ({ kind, attempts, lastError })),
      folders: { total: folders.length, roles: [...roles].sort() },
    };
  });
}

function presetOf({ provider, email, smtp }: Account): string {
  if (provider !== "imap") return provider;
  return presetForAccount({ provider, email, smtpHost: smtp?.host })?.id ?? "other";
}

/** Everything that logs and reports must never show. */
export interface PrivateValues {
  secrets: string[];
  names: string[];
  folders: string[];
}

export function privateValues(context: EngineContext): PrivateValues {
  const { store, secrets } = context;
  const accounts = store.listAccounts();
  const ownFolders = accounts
    .flatMap(({ id }) => store.listFolders(id))
    .filter(({ role }) => !role || role === "custom");
  return {
    secrets: distinct([
      ...accounts.flatMap((account) => [
        account.email,
        account.imap?.host,
        account.smtp?.host,
        ...account.identities.map(({ email }) => email),
        ...secretTexts(context, account),
      ]),
      secrets.get("tracking.apiKey"),
    ]),
    names: distinct(
      accounts.flatMap((account) => [
        account.displayName,
        account.shortName,
        ...account.identities.map(({ name }) => name),
      ]),
    ),
    folders: distinct(ownFolders.flatMap(({ name, path }) => [name, path])),
  };
}

function secretTexts({ secrets }: EngineContext, { authKind, secretRef }: Account): (string | null)[] {
  if (authKind === "password") return [secrets.get(secretRef)];
  const tokens = Object.values(secrets.getJson<Record<string, unknown>>(secretRef) ?? {});
  return tokens.filter((value) => typeof value === "string" && value.length >= 8) as string[];
}

/** Leaves out duplicates, and texts that are too short to recognise. */
function distinct(values: readonly (string | null | undefined)[]): string[] {
  const texts = values.map((value) => value?.trim() ?? "");
  return [...new Set(texts)].filter((text) => text.length >= 2);
}
